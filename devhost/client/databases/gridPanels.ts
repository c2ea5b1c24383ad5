import type { GridAttachment } from '../../../src/rizi3/grid/core/model/attachments.ts'
import type { HostFieldDescriptor } from '../../../src/rizi3/grid/host/hostFields.ts'
import type { Send } from '../../feature.ts'
import { people } from '../../people.ts'
import { choice } from '../choice.ts'
import { openHostPanel } from '../hostPanel.ts'
import { make } from '../make.ts'
import type { Answers } from '../nativeFrame.ts'

type Fields = Record<string, unknown>

interface PanelMessage extends Fields {
  tableId: string
  sessionId: string
  fields: readonly HostFieldDescriptor[]
}

const TYPES = {
  SINGLE_LINE_TEXT: 'Text',
  NUMBER: 'Number',
  SINGLE_SELECT: 'One of several',
  MULTI_SELECT: 'Several',
  DATE: 'Date',
  CHECKBOX: 'Checkbox',
  USER: 'Person',
  URL: 'Link',
  ATTACHMENT: 'Files',
}

/** A field for a cell's value; gives what it holds. */
function valueField({ name, uidt, multiple, options }: HostFieldDescriptor, value: unknown) {
  const choices =
    options?.map(({ optionId, name: label }) => [optionId, label]) ??
    (uidt === 'USER' ? people.map(person => [person.userId, person.name]) : undefined)
  if (choices) {
    const chosen = [value].flat()
    const select = make(
      'select',
      { multiple: multiple === true, ariaLabel: name },
      [...(multiple ? [] : [['', '']]), ...choices].map(([id, textContent]) =>
        make('option', { value: id, textContent, selected: chosen.includes(id) }),
      ),
    )
    const added = make('input', { placeholder: 'New option', ariaLabel: `New option of ${name}` })
    const read = () => [
      ...(added.value ? [{ name: added.value }] : []),
      ...[...select.selectedOptions].map(option => option.value),
    ]
    return {
      element: make('span', {}, [select, ...(options ? [added] : [])]),
      read: () => (multiple ? read() : read()[0] || null),
    }
  }
  const type = { CHECKBOX: 'checkbox', DATE: 'date', NUMBER: 'number' }[uidt] ?? 'text'
  const input = make('input', { type, ariaLabel: name })
  if (type === 'checkbox') input.checked = value === true
  else if (type === 'date') input.valueAsNumber = typeof value === 'number' ? value : Number.NaN
  else input.value = String(value ?? '')
  const numberIn = () => (Number.isFinite(input.valueAsNumber) ? input.valueAsNumber : null)
  return {
    element: input,
    read: () => (type === 'checkbox' ? input.checked : type === 'text' ? input.value || null : numberIn()),
  }
}

const labelled = (label: string, element: HTMLElement) => make('label', {}, [label, element])

const fieldsById = (fields: readonly HostFieldDescriptor[]) =>
  Object.fromEntries(fields.map(({ fieldId, name }) => [fieldId, name]))

/** The panels that the native app draws for tables, as plain sheets. */
export function gridPanels(send: Send): Answers {
  const open = (event: string, show: (message: PanelMessage) => void): Answers => ({
    [event](message) {
      show(message as PanelMessage)
      return undefined
    },
  })

  function showRow({ tableId, sessionId, rowId, fields, values, canPrev, canNext }: PanelMessage) {
    const editable = fields.filter(({ readonly, uidt }) => !readonly && uidt !== 'ATTACHMENT')
    const inputs = editable.map(field => {
      const before = (values as Fields)[field.fieldId]
      return { ...field, ...valueField(field, before) }
    })
    const first = inputs.map(input => JSON.stringify(input.read()))
    const commit =
      (action: string, more = {}) =>
      () =>
        send('editor.grid.row.commit', { tableId, sessionId, rowId, action, ...more })
    const save = () => {
      const changed = inputs.filter((input, at) => JSON.stringify(input.read()) !== first[at])
      commit('commit', { changes: Object.fromEntries(changed.map(input => [input.fieldId, input.read()])) })()
    }
    openHostPanel(
      rowId ? 'Row' : 'New row',
      inputs.map(({ name, element }) => labelled(name, element)),
      {
        Save: save,
        ...(rowId !== null && { Delete: commit('delete') }),
        ...(canPrev === true && { Previous: commit('navigate', { direction: 'prev' }) }),
        ...(canNext === true && { Next: commit('navigate', { direction: 'next' }) }),
      },
      commit('close'),
    )
  }

  function showValue({ tableId, sessionId, rowId, fieldId, field, value }: PanelMessage) {
    const input = valueField(field as HostFieldDescriptor, value)
    const answer = (content: Fields) =>
      send('editor.grid.value.commit', { tableId, sessionId, rowId, fieldId, ...content })
    const buttons = { Save: () => answer({ value: input.read() }), Clear: () => answer({ value: null }) }
    openHostPanel((field as HostFieldDescriptor).name, [input.element], buttons, () => answer({}))
  }

  function showField({ tableId, field }: PanelMessage) {
    const {
      fieldId,
      name = '',
      uidt = 'SINGLE_LINE_TEXT',
      isPrimary,
      options = [],
    } = (field ?? {}) as HostFieldDescriptor
    const nameField = make('input', { value: name, ariaLabel: 'Name' })
    let type = uidt
    const types = choice({ ...TYPES, ...(!(uidt in TYPES) && { [uidt]: uidt }) }, uidt, next => (type = next))
    const run = (event: string, content: Fields) => () => send(event, { tableId, fieldId, ...content })
    const listed = options.map(option => option.name).join(', ')
    const optionField = make('input', { value: listed, ariaLabel: 'Options', placeholder: 'One, two' })
    const readOptions = () =>
      optionField.value.split(/\s*,\s*/).flatMap(label => {
        const known = options.find(option => option.name === label)
        return label ? (known ?? { optionId: crypto.randomUUID(), name: label, color: 'blue' }) : []
      })
    const settings = () => ({
      name: nameField.value,
      ...(type !== uidt && { uidt: type }),
      ...(optionField.value !== listed && { colConfig: { options: readOptions() } }),
    })
    openHostPanel(
      field ? 'Column' : 'New column',
      [labelled('Name', nameField), labelled('Type', types), labelled('Options', optionField)],
      field
        ? {
            Save: () => run('editor.grid.field.update', settings())(),
            'Insert on the right': run('editor.grid.field.create', {
              ...{ uidt: 'SINGLE_LINE_TEXT', anchorFieldId: fieldId, position: 'right' },
            }),
            ...(!isPrimary && { Delete: run('editor.grid.field.delete', {}) }),
          }
        : { Add: () => run('editor.grid.field.create', { ...settings(), uidt: type })() },
    )
  }

  /** `read` makes the new value from the chosen column and what else the panel asks. */
  function showQuery(title: string, event: string, clear: unknown) {
    return ({ tableId, fields, value }: PanelMessage) => {
      const isFilter = event === 'editor.grid.filter.change'
      let fieldId = fields[0]?.fieldId
      let direction: 'asc' | 'desc' = 'asc'
      let operator = fields[0]?.operators?.[0]
      const operators = make('span')
      const listOperators = () => {
        const known = fields.find(field => field.fieldId === fieldId)?.operators ?? []
        operator = known[0]
        const list = choice(Object.fromEntries(known.map(each => [each, each])), operator, next => {
          operator = next
        })
        operators.replaceChildren(list)
      }
      const columns = choice(fieldsById(fields), fieldId, next => {
        fieldId = next
        listOperators()
      })
      const text = make('input', { ariaLabel: 'Value' })
      listOperators()
      const order = choice<'asc' | 'desc'>({ asc: 'Ascending', desc: 'Descending' }, direction, next => {
        direction = next
      })
      const apply = () => {
        const number =
          text.value.trim() && Number.isFinite(Number(text.value)) ? Number(text.value) : text.value
        const sort = { fieldId, direction }
        const next = isFilter
          ? { conjunction: 'and', conditions: [{ fieldId, operator, value: number }] }
          : event === 'editor.grid.sort.change'
            ? [sort]
            : sort
        send(event, { tableId, value: next })
      }
      openHostPanel(
        title,
        [
          columns,
          ...(isFilter ? [operators, text] : [order]),
          ...([value].flat().some(Boolean) ? [make('code', { textContent: JSON.stringify(value) })] : []),
        ],
        { Apply: apply, Clear: () => send(event, { tableId, value: clear }) },
      )
    }
  }

  function showFiles({ tableId, sessionId, rowId, fieldId, attachments }: PanelMessage) {
    const run = (event: string, content: Fields) => () =>
      send(event, { tableId, sessionId, rowId, fieldId, operationId: crypto.randomUUID(), ...content })
    const files = attachments as readonly GridAttachment[]
    const fileName = `Harbour ${files.length + 1}.svg`
    const url = `${location.origin}/files/picture/900x500/${encodeURIComponent(fileName)}`
    const picture = { fileId: crypto.randomUUID(), fileName, fileSize: 1200, type: 'Image', url }
    openHostPanel('Files', [`${files.length} files`], {
      'Add a picture': run('editor.grid.attachment.add', { attachments: [picture] }),
      ...Object.fromEntries(
        files.map(file => [
          `Remove ${file.fileName}`,
          run('editor.grid.attachment.delete', { fileId: file.fileId }),
        ]),
      ),
    })
  }

  function showViews({ tableId, sessionId, active, views }: PanelMessage) {
    const listed = views as readonly { viewId: string; name: string }[]
    let { viewId } = active as { viewId: string }
    const name = make('input', { ariaLabel: 'Name', placeholder: 'Name' })
    const names = Object.fromEntries(listed.map(view => [view.viewId, view.name]))
    const close = () => send('editor.grid.table.close', { tableId, sessionId, active: { viewId } })
    const act = (action: string, more: () => Fields) => () => {
      const operationId = crypto.randomUUID()
      send('editor.grid.table.action', { tableId, sessionId, operationId, action, ...more() })
      setTimeout(close, 300)
    }
    openHostPanel(
      'Views',
      [choice(names, viewId, next => (viewId = next)), name],
      {
        Show: close,
        'Add with this name': act('create', () => ({ name: name.value })),
        'Rename to it': act('rename', () => ({ viewId, name: name.value })),
        Copy: act('duplicate', () => ({ viewId })),
        Delete: act('delete', () => ({ viewId })),
      },
      close,
    )
  }

  return {
    ...open('editor.grid.row.panel', showRow),
    ...open('editor.grid.value.panel', showValue),
    ...open('editor.grid.field.panel', showField),
    ...open('editor.grid.sort.panel', showQuery('Sort', 'editor.grid.sort.change', [])),
    ...open('editor.grid.filter.panel', showQuery('Filter', 'editor.grid.filter.change', null)),
    ...open('editor.grid.group.panel', showQuery('Group', 'editor.grid.group.change', null)),
    ...open('editor.grid.attachment.panel', showFiles),
    ...open('editor.grid.table.panel', showViews),
  }
}
