import type { Editor } from '@tiptap/core'
import { Baseline } from 'lucide-react'
import { useTranslate } from '../../shell/i18n.ts'
import { Swatch, SwatchGrid } from '../../ui/controls/Swatch.tsx'
import { ToolbarMenu } from '../../ui/menu/ToolbarMenu.tsx'
import { PANEL_HIGHLIGHT_COLORS, PANEL_TEXT_COLORS, sameColor } from './palettes.ts'
import { useRecentColors } from './recentColors.ts'
import { applyColor, type ColorKind, TextColorHighlightPanel } from './TextColorHighlightPanel.tsx'

interface ColorTextPopoverProps {
  editor: Editor
  onColorChanged?(kind: ColorKind, value: string | null): void
}

/** A button for a toolbar that opens the colours of text, headed by those that the user chose lately. */
export function ColorTextPopover({ editor, onColorChanged }: ColorTextPopoverProps) {
  const translate = useTranslate()
  const { recentColors, addRecentColor } = useRecentColors()

  function remember(kind: ColorKind, value: string | null) {
    const palette = kind === 'textColor' ? PANEL_TEXT_COLORS : PANEL_HIGHLIGHT_COLORS
    const known = palette.find(color => sameColor(color.value, value))
    const type = kind === 'textColor' ? 'text' : 'highlight'
    if (value) addRecentColor({ type, value, label: known ? translate(known.label) : value })
    onColorChanged?.(kind, value)
  }

  const title = translate('memo.color.recent')
  return (
    <ToolbarMenu
      icon={Baseline}
      label={translate('memo.editor.text.color.title')}
      className="memo-colors-menu"
    >
      {recentColors.length > 0 && (
        <section className="memo-colors">
          <h3>{title}</h3>
          <SwatchGrid aria-label={title}>
            {recentColors.map(({ type, value, label }) => {
              const kind = type === 'text' ? 'textColor' : 'highlight'
              return (
                <Swatch
                  key={`${type} ${value}`}
                  kind={type === 'text' ? 'text' : 'background'}
                  color={value}
                  selected={false}
                  label={label}
                  onClick={() => {
                    applyColor(editor, kind, value)
                    remember(kind, value)
                  }}
                />
              )
            })}
          </SwatchGrid>
        </section>
      )}
      <TextColorHighlightPanel editor={editor} onColorApplied={remember} />
    </ToolbarMenu>
  )
}
