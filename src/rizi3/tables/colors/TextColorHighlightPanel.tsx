import type { Editor } from '@tiptap/core'
import { useEditorState } from '@tiptap/react'
import { runAction } from '../../editing/actions.ts'
import { getSelectionMarkColor } from '../../editing/colors/getSelectionMarkColor.ts'
import { getPendingColors } from '../../editing/colors/pendingColors.ts'
import { selectEnclosingBlockText } from '../../editing/selection/selectEnclosingBlockText.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { ColorSection } from './CellBackgroundSwatches.tsx'
import { PANEL_HIGHLIGHT_COLORS, PANEL_TEXT_COLORS } from './palettes.ts'

export type ColorKind = 'textColor' | 'highlight'

interface TextColorHighlightPanelProps {
  editor: Editor
  onColorApplied?(kind: ColorKind, value: string | null): void
  /** In place of colouring what is selected. */
  onTextColorPick?(value: string | null): void
  onHighlightPick?(value: string | null): void
  selectedTextColor?: string | null
  selectedHighlightColor?: string | null
  /** Whether the editor offers the colours again for what is selected next. */
  rememberColorUsage?: boolean
}

/** Colours what is selected, or the text of the block with the caret. Null removes the colour. */
export function applyColor(editor: Editor, kind: ColorKind, value: string | null) {
  selectEnclosingBlockText(editor)
  runAction(editor, kind, value ?? undefined)
}

/** The colours of text and of its ground, for what is selected or for the block around the caret. */
export function TextColorHighlightPanel({
  editor,
  onColorApplied,
  onTextColorPick,
  onHighlightPick,
  selectedTextColor,
  selectedHighlightColor,
  rememberColorUsage = true,
}: TextColorHighlightPanelProps) {
  const translate = useTranslate()
  const [textColor, highlight] = useEditorState({
    editor,
    selector: () => [getSelectionMarkColor(editor, 'textStyle'), getSelectionMarkColor(editor, 'highlight')],
  })

  function pick(name: ColorKind, value: string | null) {
    const key = name === 'textColor' ? 'textColor' : 'highlightColor'
    if (rememberColorUsage) getPendingColors(editor)[key] = value
    const handle = name === 'textColor' ? onTextColorPick : onHighlightPick
    if (handle) handle(value)
    else applyColor(editor, name, value)
    onColorApplied?.(name, value)
  }

  return (
    <>
      <ColorSection
        label={translate('memo.text.color')}
        kind="text"
        colors={PANEL_TEXT_COLORS}
        current={selectedTextColor === undefined ? textColor : selectedTextColor}
        onPick={value => pick('textColor', value)}
      />
      <ColorSection
        label={translate('editor.highlight.color.title')}
        kind="background"
        colors={PANEL_HIGHLIGHT_COLORS}
        current={selectedHighlightColor === undefined ? highlight : selectedHighlightColor}
        onPick={value => pick('highlight', value)}
      />
    </>
  )
}
