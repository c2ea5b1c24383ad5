import type { Editor } from '@tiptap/core'
import { useEditorState } from '@tiptap/react'
import { Globe, Pencil, Unlink } from 'lucide-react'
import { useEffect, useMemo } from 'react'
import { runAction } from '../../editing/actions.ts'
import { focusBehindSelection } from '../../editing/focus/focusBehindSelection.ts'
import { openLink } from '../../editing/links/openLink.ts'
import { editorAnchor, followEditor, selectionRect } from '../../editing/view/editorAnchor.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Separator } from '../../ui/controls/Separator.tsx'
import { Toolbar } from '../../ui/controls/Toolbar.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { FloatingBox } from '../../ui/overlays/FloatingBox.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import linkStyles from './links.css?inline'

addStyles(linkStyles)

/** Below a link that was clicked while writing: where it leads, and what can be done with it. */
export default function LinkPopover({ editor }: { editor: Editor }) {
  const translate = useTranslate()
  const { setLinkManager } = useEditorStore.getState()
  const address = useEditorState({
    editor,
    selector: () =>
      editor.isEditable && !editor.state.selection.empty
        ? (editor.getAttributes('link').href as string | undefined)
        : undefined,
  })
  const anchor = useMemo(() => editorAnchor(editor, () => selectionRect(editor)), [editor])
  const subscribe = useMemo(() => followEditor(editor), [editor])
  const close = () => setLinkManager({ linkClickMenuShow: false })

  useEffect(() => {
    if (!address) close()
  })
  useEffect(() => {
    const closeOnEscape = (event: KeyboardEvent) => event.key === 'Escape' && close()
    const leave = () => !editor.view.hasFocus() && close()
    document.addEventListener('keydown', closeOnEscape, true)
    editor.on('blur', leave)
    return () => {
      document.removeEventListener('keydown', closeOnEscape, true)
      editor.off('blur', leave)
    }
  })

  if (!address) return null
  return (
    <FloatingBox anchor={anchor} subscribe={subscribe} gutter={8}>
      <Toolbar aria-label={translate('common.link.label')}>
        <button
          type="button"
          className="memo-link-address"
          title={address}
          onClick={() => {
            openLink(address)
            close()
          }}
        >
          <Icon icon={Globe} />
          <span>{address.replace(/^https?:\/\/|^mailto:|\/$/g, '')}</span>
        </button>
        <Separator decorative />
        <IconButton
          icon={Pencil}
          label={translate('common.edit.label')}
          onClick={() =>
            setLinkManager({ linkClickMenuShow: false, linkCreateShow: true, openFrom: 'CLICK_EDIT' })
          }
        />
        <IconButton
          icon={Unlink}
          label={translate('common.remove.label')}
          onClick={() => {
            runAction(editor, 'unlink')
            // The click on the link selected its words: the next letter would replace them.
            focusBehindSelection(editor.view)
            close()
          }}
        />
      </Toolbar>
    </FloatingBox>
  )
}
