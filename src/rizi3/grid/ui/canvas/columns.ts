import {
  type GridField,
  hasDisplayValue,
  isMultiValue,
  isReadonlyField,
  specOf,
  t,
  toDisplayValue,
  type ViewColumn,
} from '../../core/index.ts'
import { findLinkSpans } from '../cells/links.ts'
import { fieldTypeIcon, shiftIconViewBox } from '../fieldTypeIcon.ts'
import { getTokens, SIZE } from '../tokens.ts'
import { createAttachmentLayout } from './layouts/attachments.ts'
import { createCheckboxLayout } from './layouts/checkbox.ts'
import { createPercentLayout } from './layouts/percentBar.ts'
import { createPersonLayout } from './layouts/persons.ts'
import type { CellLayout } from './layouts/primitives.ts'
import { createSelectTagLayout } from './layouts/selectTags.ts'
import { createTextLinkLayout } from './layouts/textLinks.ts'
import { createUrlLayout } from './layouts/url.ts'
import { openRowIcon, showsOpenRow, withOpenRowIcon } from './openRowIcon.ts'

/** No field has this id. */
const ADD_COLUMN = '__add__'

type Record = Readonly<{ [fieldId: string]: unknown }>

interface ColumnsOptions {
  isEditable: boolean
  columns?: readonly ViewColumn[]
  /** Leaves out the column in which fields are added. */
  hideAddColumn?: boolean
}

/** The widget's columns for the fields of a view. */
export function buildColumns(fields: readonly GridField[], options: ColumnsOptions) {
  const { isEditable, columns = [], hideAddColumn = false } = options
  const widths = new Map(columns.map(column => [column.fieldId, column.width]))
  const defined = fields.map((field, place) => {
    const column = buildColumnDefine(field, isEditable)
    const given = widths.get(field.fieldId)
    // The widget draws nothing at all with a width that is no number, and other clients may have stored one.
    const width = Number.isFinite(given) ? given : column.width
    if (place) return { ...column, width }
    return {
      ...column,
      width,
      // The table begins at the edge of the text, without a frame: cells draw the lines above and left of them.
      style: { ...column.style, borderLineWidth: [1, 1, 1, 0] },
      headerStyle: { ...column.headerStyle, borderLineWidth: [0, 1, 1, 0] },
      ...(!hideAddColumn &&
        showsOpenRow() && {
          icon: [openRowIcon()],
          customLayout: column.customLayout && withOpenRowIcon(column.customLayout),
        }),
    }
  })
  return hideAddColumn ? defined : [...defined, addFieldColumn(isEditable)]
}

/** Whether a field's cells show as many lines as they have room for. */
export function wrapsText({ uidt }: GridField): boolean {
  const { input } = specOf(uidt)
  return input === 'text' || input === 'longText'
}

function buildColumnDefine(field: GridField, isEditable: boolean) {
  const { fieldId, name, uidt } = field
  const { input, display, iconKey } = specOf(uidt)
  const isText = wrapsText(field)
  const svg = fieldTypeIcon(iconKey ?? uidt)
  return {
    field: fieldId,
    title: name,
    width: SIZE.colWidth,
    minWidth: SIZE.minColWidth,
    ...((!isEditable || field.isPrimary) && { dragHeader: false }),
    ...(svg && { headerIcon: [headerIcon(svg)] }),
    ...(input === 'number' &&
      display !== 'percent' && {
        style: { textAlign: 'right' as const },
        headerStyle: { textAlign: 'right' as const },
      }),
    ...(hasDisplayValue(field) && {
      fieldFormat: (record: Record) => toDisplayValue(field, record[fieldId]),
    }),
    ...(isText && {
      style: {
        autoWrapText: true,
        // The layout draws texts with links; the widget only measures and wraps them.
        color: ({ value }: { value?: unknown }) =>
          findLinkSpans(String(value ?? '')).length ? 'transparent' : getTokens().textPrimary,
      },
      fieldFormat: (record: Record) => String(record[fieldId] ?? '').replace(/\r\n?/g, '\n'),
    }),
    customLayout: layoutFor(field, isEditable),
  }
}

function layoutFor(field: GridField, isEditable: boolean): CellLayout | undefined {
  const { display, input } = specOf(field.uidt)
  if (display === 'selectTag') return createSelectTagLayout(field)
  if (display === 'person') return createPersonLayout(isMultiValue(field))
  if (display === 'attachment') return createAttachmentLayout(field)
  if (display === 'percent') return createPercentLayout()
  if (display === 'link') return createUrlLayout()
  if (input === 'checkbox') return createCheckboxLayout(!isEditable || isReadonlyField(field))
  if (wrapsText(field)) return createTextLinkLayout()
  return undefined
}

function headerIcon(svg: string) {
  return {
    type: 'svg' as const,
    svg: shiftIconViewBox(svg),
    name: 'field-type',
    width: SIZE.typeIcon,
    height: SIZE.typeIcon,
    positionType: 'contentLeft' as const,
    marginRight: SIZE.gapSmall,
    interactive: false,
  }
}

/** The last column, in whose header fields are added. */
function addFieldColumn(isEditable: boolean) {
  const { textSecondary } = getTokens()
  const plus = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 18 18" width="18" height="18" fill="none" stroke="${textSecondary}" stroke-width="1.35" stroke-linecap="round"><path d="M9 3.6v10.8M3.6 9h10.8"/></svg>`
  return {
    field: ADD_COLUMN,
    title: '',
    width: SIZE.addColumnWidth,
    minWidth: SIZE.addColumnWidth,
    fieldFormat: () => '',
    disableHover: true,
    disableColumnResize: true,
    dragHeader: false,
    style: { borderLineWidth: [0, 0, 0, 1] },
    headerStyle: { borderLineWidth: [0, 0, 1, 1] },
    ...(isEditable && {
      headerIcon: [
        {
          ...headerIcon(plus),
          name: 'add-field',
          tooltip: { title: t('memo.database.add.field'), placement: 'bottom' },
        },
      ],
    }),
  }
}
