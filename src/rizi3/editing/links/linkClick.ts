import type { Editor } from '@tiptap/core'
import type { LinkOptions } from '@tiptap/extension-link'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import type { EditorContext } from '../editorContext.ts'
import { openLink } from './openLink.ts'

interface LinkExtension {
  name: string
  editor: Editor
  options: Pick<LinkOptions, 'openOnClick' | 'enableClickSelection'> & { context: EditorContext }
}

/** A click opens a link. Where somebody writes a memo at a desk, it selects the link and shows its menu instead. */
export function createLinkClickPlugin({ name, editor, options }: LinkExtension): Plugin {
  const { openOnClick, enableClickSelection, context } = options

  function click(view: EditorView, event: MouseEvent): boolean {
    if (event.button !== 0) return false
    const isHandled = enableClickSelection && editor.commands.extendMarkRange(name)
    const link = openOnClick ? linkAt(view, event) : null
    const address = link?.getAttribute('href')
    if (!address) return isHandled

    event.preventDefault()
    const isWriting = context === 'DOCUMENT' && getHostProps()?.isPC && view.editable
    if (!isWriting || isOpeningKey(event)) {
      openLink(address)
    } else {
      editor.chain().setTextSelection(view.posAtDOM(link!, 0)).extendMarkRange(name).run()
      useEditorStore.getState().setLinkManager({ linkClickMenuShow: true })
    }
    return true
  }

  return new Plugin({
    key: new PluginKey('handleClickLink'),
    props: {
      handleDOMEvents: { click },
      // With the key held, ProseMirror would select the node.
      handleClick: (view, _position, event) => isOpeningKey(event) && linkAt(view, event) !== null,
    },
  })
}

function isOpeningKey({ ctrlKey, metaKey }: MouseEvent): boolean {
  return ctrlKey || metaKey
}

function linkAt(view: EditorView, { target }: Event): HTMLAnchorElement | null {
  const link = target instanceof Element ? target.closest('a') : null
  return link && view.dom.contains(link) ? link : null
}
