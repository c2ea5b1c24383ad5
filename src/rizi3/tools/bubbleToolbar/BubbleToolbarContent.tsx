import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { CellSelection, isInTable, selectionCell } from '@tiptap/pm/tables'
import { useEditorState } from '@tiptap/react'
import { PaintBucket } from 'lucide-react'
import { useMemo } from 'react'
import { ActionEntry } from '../../editing/actionMenu/ActionEntry.tsx'
import { TEXT_BLOCK_TYPES, textBlockTypeOf } from '../../editing/actionMenu/textBlockTypes.ts'
import { type ActionName, canRunAction, findAction, memoAction, runAction } from '../../editing/actions.ts'
import { applyPendingColors, getPendingColors } from '../../editing/colors/pendingColors.ts'
import { loadMarkdown } from '../../editing/content/contentAs.ts'
import { editorAnchor, followEditor } from '../../editing/view/editorAnchor.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { CellBackgroundSwatches } from '../../tables/colors/CellBackgroundSwatches.tsx'
import { TextColorHighlightPanel } from '../../tables/colors/TextColorHighlightPanel.tsx'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Separator } from '../../ui/controls/Separator.tsx'
import { Swatch } from '../../ui/controls/Swatch.tsx'
import { Toolbar } from '../../ui/controls/Toolbar.tsx'
import { ToolbarMenu } from '../../ui/menu/ToolbarMenu.tsx'
import { FloatingBox } from '../../ui/overlays/FloatingBox.tsx'
import { toolbarRect } from './toolbarRect.ts'

const ALIGNMENTS = { alignLeft: 'left', alignCenter: 'center', alignRight: 'right' } as const
const ALIGNMENT_NAMES = Object.keys(ALIGNMENTS) as (keyof typeof ALIGNMENTS)[]

interface ContentProps {
  editor: Editor
  /** Nothing but blocks without text is selected. */
  isReduced: boolean
  /** It covers a part of the selection, which fills the window. */
  isFixed: boolean
}

// WebKit lets a page write to the clipboard only right after the click that copies.
void loadMarkdown()

export default function BubbleToolbarContent({ editor, isReduced, isFixed }: ContentProps) {
  const translate = useTranslate()
  const anchor = useMemo(() => editorAnchor(editor, () => toolbarRect(editor)), [editor])
  const subscribe = useMemo(() => followEditor(editor), [editor])
  // What is on and what can be done changes with every transaction.
  useEditorState({ editor, selector: ({ transactionNumber }) => transactionNumber })
  const isFull = editor.isEditable && !isReduced
  return (
    <FloatingBox
      anchor={anchor}
      subscribe={subscribe}
      placement="top-start"
      gutter={8}
      className={isFixed ? 'bt-fixed-overlay' : undefined}
    >
      <Toolbar aria-label={translate('memo.editor.toolbar.label')}>
        {isFull && <Formatting editor={editor} />}
        <CopyMenu editor={editor} />
        <ActionButton editor={editor} name="comment" hasSeparator />
      </Toolbar>
    </FloatingBox>
  )
}

function Formatting({ editor }: { editor: Editor }) {
  const translate = useTranslate()
  const blockType = textBlockTypeOf(editor)
  const alignment =
    ALIGNMENT_NAMES.find(name => editor.isActive({ textAlign: ALIGNMENTS[name] })) ?? 'alignLeft'
  return (
    <>
      <MergeTool editor={editor} />
      <ToolbarMenu label={translate('memo.editor.block.type')} icon={memoAction(blockType ?? 'text').icon}>
        {TEXT_BLOCK_TYPES.map(name => (
          <ActionEntry key={name} editor={editor} name={name} checked={name === blockType} />
        ))}
      </ToolbarMenu>
      <CellColorMenu editor={editor} />
      <Separator decorative />
      <ToolbarMenu label={translate('editor.alignment.indent.title')} icon={memoAction(alignment).icon}>
        {ALIGNMENT_NAMES.map(name => (
          <ActionEntry key={name} editor={editor} name={name} checked={name === alignment} />
        ))}
        <Separator orientation="horizontal" />
        <ActionEntry editor={editor} name="indent" />
        <ActionEntry editor={editor} name="outdent" />
      </ToolbarMenu>
      <Separator decorative />
      <ActionButton editor={editor} name="bold" keys="mod+b" isOn={editor.isActive('bold')} />
      <ActionButton editor={editor} name="italic" keys="mod+i" isOn={editor.isActive('italic')} />
      <ActionButton editor={editor} name="underline" keys="mod+u" isOn={editor.isActive('underline')} />
      <ActionButton
        editor={editor}
        name={editor.isActive('link') ? 'unlink' : 'link'}
        isOn={editor.isActive('link')}
      />
      <ActionButton editor={editor} name="formula" />
      <ActionButton editor={editor} name="blockFormula" />
      <ActionButton editor={editor} name="strike" keys="mod+shift+s" isOn={editor.isActive('strike')} />
      <ColorMenu editor={editor} />
      <Separator decorative />
    </>
  )
}

function ColorMenu({ editor }: { editor: Editor }) {
  const translate = useTranslate()
  const { textColor, highlightColor } = getPendingColors(editor)
  const lastColor = textColor ?? highlightColor
  return (
    <>
      {lastColor && (
        <Swatch
          kind={textColor ? 'text' : 'background'}
          color={lastColor}
          ground={highlightColor}
          selected={false}
          label={translate('memo.editor.color.again')}
          onClick={() => applyPendingColors(editor)}
        />
      )}
      <ToolbarMenu
        label={translate('memo.editor.text.color.title')}
        icon={memoAction('textColor').icon}
        className="memo-colors-menu"
        placement="top-start"
        closesOnLeave
      >
        <TextColorHighlightPanel editor={editor} />
      </ToolbarMenu>
    </>
  )
}

/** Merges the selected cells of a table, or splits the one at the caret. */
function MergeTool({ editor }: { editor: Editor }) {
  const name = ['mergeCells', 'splitCell'].find(each => findAction(each)?.isAllowed?.(editor))
  if (!name) return null
  return (
    <>
      <ActionButton editor={editor} name={name} isOn={name === 'splitCell'} />
      <Separator decorative />
    </>
  )
}

/** The background of the selected cells of a table. */
function CellColorMenu({ editor }: { editor: Editor }) {
  const translate = useTranslate()
  if (!isInTable(editor.state)) return null
  return (
    <>
      <Separator decorative />
      <ToolbarMenu
        label={translate('memo.menu.color.backgroud.color')}
        icon={PaintBucket}
        className="memo-colors-menu"
        placement="top-start"
      >
        <CellBackgroundSwatches
          currentColor={commonCellBackground(editor.state)}
          onPick={value =>
            asOneUndoStep(editor, () => editor.commands.setCellAttrs('backgroundColor', value))
          }
        />
      </ToolbarMenu>
    </>
  )
}

/** The background of all selected cells; undefined when they differ. */
function commonCellBackground(state: EditorState): string | null | undefined {
  const { selection } = state
  const colors = new Set<string | null>()
  const add = (cell: Node) => colors.add(cell.attrs.backgroundColor ?? null)
  if (selection instanceof CellSelection) selection.forEachCell(add)
  else add(selectionCell(state).nodeAfter!)
  return colors.size === 1 ? [...colors][0] : undefined
}

function CopyMenu({ editor }: { editor: Editor }) {
  const translate = useTranslate()
  const names = (['copyText', 'copyMarkdown', 'copyAnchorLink'] as const).filter(
    name => memoAction(name).isAllowed?.(editor) !== false,
  )
  return (
    <ToolbarMenu label={translate('common.copy.label')} icon={memoAction('copyText').icon}>
      {names.map(name => (
        <ActionEntry key={name} editor={editor} name={name} />
      ))}
    </ToolbarMenu>
  )
}

interface ActionButtonProps {
  editor: Editor
  /** Nothing shows until a feature brings the action. */
  name: string
  /** Its shortcut, such as "mod+b". */
  keys?: string
  isOn?: boolean
  hasSeparator?: boolean
}

function ActionButton({ editor, name, keys, isOn, hasSeparator }: ActionButtonProps) {
  const translate = useTranslate()
  const action = findAction(name)
  if (!action || action.isAllowed?.(editor) === false) return null
  const known = name as ActionName
  return (
    <>
      {hasSeparator && <Separator decorative />}
      <IconButton
        icon={action.icon}
        label={translate(action.text)}
        shortcutKeys={keys}
        aria-pressed={isOn}
        data-active-state={isOn ? 'on' : 'off'}
        disabled={!canRunAction(editor, known)}
        onClick={() => runAction(editor, known)}
      />
    </>
  )
}
