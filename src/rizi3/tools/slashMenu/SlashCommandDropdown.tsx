import type { Editor } from '@tiptap/core'
import { Fragment, useLayoutEffect, useRef } from 'react'
import { useTranslate } from '../../shell/i18n.ts'
import { Icon } from '../../ui/Icon.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { TypedMenuBox } from '../typedMenu/TypedMenuBox.tsx'
import dropdownStyles from './SlashCommandDropdown.css?inline'
import { slashMenu } from './slashCommand.ts'

addStyles(dropdownStyles)

export default function SlashCommandDropdown({ editor }: { editor: Editor }) {
  const translate = useTranslate()
  const { items, selectedIndex } = slashMenu.useStore()
  const selected = useRef<HTMLButtonElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another row is selected
  useLayoutEffect(() => {
    selected.current?.scrollIntoView({ block: 'nearest' })
  }, [selectedIndex])

  return (
    <TypedMenuBox
      editor={editor}
      menu={slashMenu}
      label={translate('editor.slash.command.label')}
      className="slash-command-dropdown"
    >
      {!items.length && <div className="memo-typed-menu__empty">{translate('search.results.label')}</div>}
      {items.map(({ key, label, icon, hint, group }, index) => {
        const isSelected = index === selectedIndex
        const above = items[index - 1]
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
              className={`slash-command-item ${isSelected ? 'slash-command-item--selected' : ''}`}
              // A row that scrolls under a resting pointer must not take the selection.
              onMouseMove={() => isSelected || slashMenu.useStore.setState({ selectedIndex: index })}
              onClick={() => slashMenu.runAt(editor, index)}
            >
              <Icon icon={icon} className="slash-command-item__icon" />
              <span className="slash-command-item__label">{label}</span>
              {hint && <span className="slash-command-item__hint">{hint}</span>}
            </button>
          </Fragment>
        )
      })}
    </TypedMenuBox>
  )
}
