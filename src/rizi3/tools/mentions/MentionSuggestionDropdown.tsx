import type { Editor } from '@tiptap/core'
import { useEffect } from 'react'
import { useTranslate } from '../../shell/i18n.ts'
import { Checkbox } from '../../ui/controls/Checkbox.tsx'
import { MentionSuggestionItem } from '../../ui/people/MentionSuggestionItem.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { TypedMenuBox } from '../typedMenu/TypedMenuBox.tsx'
import dropdownStyles from './MentionSuggestionDropdown.css?inline'
import { mentionContext, mentionMenu, useMentionNotice } from './mentionMenu.ts'
import { followSpelledContacts } from './spelledContacts.ts'

addStyles(dropdownStyles)

/** More than anybody scrolls through: who isn't among them types another letter. */
const MAX_ROWS = 50

export default function MentionSuggestionDropdown({ editor }: { editor: Editor }) {
  const translate = useTranslate()
  const { items, selectedIndex } = mentionMenu.useStore()
  const { notifyEnabled } = useMentionNotice()
  useEffect(() => followSpelledContacts(() => mentionMenu.refresh(editor)), [editor])

  const footer = mentionContext(editor) === 'DOCUMENT' && (
    // biome-ignore lint/a11y/noStaticElementInteractions: the focus stays in the text
    // biome-ignore lint/a11y/useKeyWithClickEvents: the focus stays in the text
    <div
      className="mention-suggestion-dropdown__footer"
      onClick={() => useMentionNotice.setState({ notifyEnabled: !notifyEnabled })}
    >
      <Checkbox tabIndex={-1} readOnly checked={notifyEnabled}>
        {translate('memo.mention.send.notification')}
      </Checkbox>
    </div>
  )
  return (
    <TypedMenuBox
      editor={editor}
      menu={mentionMenu}
      label={translate('editor.mention.label')}
      className="mention-suggestion-dropdown"
      footer={footer}
    >
      {!items.length && <div className="memo-typed-menu__empty">{translate('search.results.label')}</div>}
      {items.slice(0, Math.max(MAX_ROWS, selectedIndex + 1)).map((person, index) => (
        <MentionSuggestionItem
          key={person.id}
          person={person}
          isSelected={index === selectedIndex}
          onClick={() => mentionMenu.runAt(editor, index)}
        />
      ))}
    </TypedMenuBox>
  )
}
