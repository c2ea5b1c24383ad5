import type { Editor } from '@tiptap/core'
import { Fragment, useLayoutEffect, useMemo, useRef } from 'react'
import { caretRect, editorAnchor, followEditor } from '../../editing/view/editorAnchor.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { Icon } from '../../ui/Icon.tsx'
import { FloatingBox } from '../../ui/overlays/FloatingBox.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import dropdownStyles from './SlashCommandDropdown.css?inline'
import { runSlashItem, slashRange } from './slashCommand.ts'
import { useSlashMenuStore } from './slashMenuStore.ts'

addStyles(dropdownStyles)

/** The list below the slash text. The editor keeps the focus and takes the keys. */
export default function SlashCommandDropdown({ editor }: { editor: Editor }) {
  const translate = useTranslate()
  const { filteredList, selectedIndex } = useSlashMenuStore()
  const anchor = useMemo(
    () =>
      editorAnchor(editor, () => caretRect(editor, slashRange(editor)?.from ?? editor.state.selection.from)),
    [editor],
  )
  const subscribe = useMemo(() => followEditor(editor), [editor])
  const selected = useRef<HTMLButtonElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another row is selected
  useLayoutEffect(() => {
    selected.current?.scrollIntoView({ block: 'nearest' })
  }, [selectedIndex])

  return (
    <FloatingBox
      anchor={anchor}
      subscribe={subscribe}
      className="richkit-panel slash-command-dropdown"
      role="listbox"
      aria-label={translate('editor.slash.command.label')}
    >
      {!filteredList.length && (
        <div className="slash-command-dropdown__empty">{translate('search.results.label')}</div>
      )}
      {filteredList.map(({ key, label, icon, hint, group }, index) => {
        const isSelected = index === selectedIndex
        const above = filteredList[index - 1]
        return (
          <Fragment key={key}>
            {above && (above.group !== group || key === 'file') && (
              <hr className="slash-command-dropdown__divider" />
            )}
            <button
              ref={isSelected ? selected : undefined}
              type="button"
              role="option"
              tabIndex={-1}
              aria-selected={isSelected}
              className={`slash-command-item ${isSelected ? 'slash-command-item--selected is-selected' : ''}`}
              // A row that scrolls under a resting pointer must not take the selection.
              onMouseMove={() => isSelected || useSlashMenuStore.setState({ selectedIndex: index })}
              onClick={() => runSlashItem(editor, index)}
            >
              <Icon icon={icon} className="slash-command-item__icon" />
              <span className="slash-command-item__label">{label}</span>
              {hint && <span className="slash-command-item__hint">{hint}</span>}
            </button>
          </Fragment>
        )
      })}
    </FloatingBox>
  )
}
