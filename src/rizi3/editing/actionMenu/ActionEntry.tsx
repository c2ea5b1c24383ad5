import type { Editor } from '@tiptap/core'
import { useTranslate } from '../../shell/i18n.ts'
import { Icon } from '../../ui/Icon.tsx'
import { MenuEntry } from '../../ui/menu/MenuEntry.tsx'
import { MenuItemRadio } from '../../ui/menu/MenuItemCheck.tsx'
import { type ActionName, canRunAction, memoAction, runAction } from '../actions.ts'

interface ActionEntryProps {
  editor: Editor
  name: ActionName
  /** Whether it is on now. Left out for what is done and not chosen. */
  checked?: boolean
}

/** A menu's entry for an action at the selection. */
export function ActionEntry({ editor, name, checked }: ActionEntryProps) {
  const translate = useTranslate()
  const { icon, text } = memoAction(name)
  const props = {
    disabled: !canRunAction(editor, name),
    onClick: () => void runAction(editor, name),
    children: (
      <>
        <Icon icon={icon} />
        {translate(text)}
      </>
    ),
  }
  return checked === undefined ? <MenuEntry {...props} /> : <MenuItemRadio checked={checked} {...props} />
}
