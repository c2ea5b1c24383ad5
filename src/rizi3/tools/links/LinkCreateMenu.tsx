import type { Editor } from '@tiptap/core'
import { type FormEvent, useMemo, useState } from 'react'
import { mergeWords } from '../../../common/mergeText.ts'
import { isValidLinkUrl } from '../../editing/links/openLink.ts'
import { editorAnchor, selectionRect } from '../../editing/view/editorAnchor.ts'
import { relativePositionAt, resolveRelativePosition } from '../../editing/yjs/relativePositions.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { TextField } from '../../ui/controls/TextField.tsx'
import { Popover } from '../../ui/overlays/Popover.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { applyLink } from './applyLink.ts'
import linkStyles from './links.css?inline'

addStyles(linkStyles)

/** The form that links the selection, or changes the link that it holds. */
export default function LinkCreateMenu({ editor }: { editor: Editor }) {
  const translate = useTranslate()
  const linkNow = () => {
    const { doc, selection } = editor.state
    return {
      text: doc.textBetween(selection.from, selection.to),
      address: String(editor.getAttributes('link').href ?? ''),
    }
  }
  const [before] = useState(() => ({
    ...linkNow(),
    place: relativePositionAt(editor.state, editor.state.selection.from),
  }))
  const [text, setText] = useState(before.text)
  const [address, setAddress] = useState(before.address)
  const anchor = useMemo(() => editorAnchor(editor, () => selectionRect(editor)), [editor])
  const close = () => useEditorStore.getState().setLinkManager({ linkCreateShow: false, openFrom: undefined })

  /**
   * A colleague deleted the line, or the words. The selection is in the next ones by now. It goes along when the line becomes
   * a list or a heading, which writes it anew.
   */
  function isGone(): boolean {
    const { state } = editor
    const { from, to, empty } = state.selection
    if (before.text && !empty && state.doc.textBetween(from, to) === before.text) return false
    const isLineGone = before.place !== null && resolveRelativePosition(state, before.place) === null
    return isLineGone || (before.text !== '' && empty)
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    if (!isValidLinkUrl(address)) return
    // What a colleague has changed meanwhile stays.
    const now = linkNow()
    const target = address === before.address ? now.address || address : address
    const words = text === before.text ? undefined : mergeWords(before.text, text, now.text)
    if (!isGone()) applyLink(editor, target, words)
    close()
    editor.commands.focus()
  }

  return (
    <Popover
      open
      onOpenChange={close}
      anchor={anchor}
      placement="top-start"
      gutter={15}
      label={translate('common.link.label')}
    >
      <form className="memo-link-form" onSubmit={submit}>
        <TextField
          label={translate('group.view.show.text')}
          placeholder={translate('memo.editor.enter.text')}
          name="linkText"
          autoComplete="off"
          value={text}
          onChange={event => setText(event.target.value)}
        />
        <TextField
          // The words are there already, the address is what is missing
          autoFocus
          label={translate('common.link.label')}
          placeholder={translate('memo.editor.enter.link')}
          name="linkContent"
          inputMode="url"
          autoComplete="off"
          value={address}
          onChange={event => setAddress(event.target.value)}
        />
        <Button type="submit" data-style="primary" disabled={!isValidLinkUrl(address)}>
          {translate('common.done.confirm.label')}
        </Button>
      </form>
    </Popover>
  )
}
