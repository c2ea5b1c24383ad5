import type { Editor } from '@tiptap/core'
import { useEffect, useRef, useState } from 'react'
import { create } from 'zustand'
import {
  applySubpagePreviewId,
  getSubpageIndexController,
} from '../../blocks/subpages/subpageIndexController.ts'
import { cleanOutsideHtml } from '../../editing/content/cleanOutsideHtml.ts'
import { DisplayExtensionKit } from '../../kits/displayKit.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import type { ToPage } from '../../shell/bus/hostEvents.ts'
import { translate } from '../../shell/i18n.ts'
import { createPageEditor } from '../editor/createPageEditor.ts'
import { MemoContent } from '../layout/MemoContent.tsx'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    /** Shows another text in a page that only displays one. */
    'editor.content.set.request': {
      format: 'html'
      content: string
      /** The memo that the text is of, by either name. */
      documentId?: string
      memoId?: string
    }
  }
}

type DisplayRequest = ToPage['editor.content.set.request']

const useDisplayRequest = create<{ request: DisplayRequest | null }>()(() => ({ request: null }))

/** Keeps the text for its page: the host may send it together with the configuration that opens that. */
export function listenForDisplayRequests(): () => void {
  return hostBus.on('editor.content.set.request', request => useDisplayRequest.setState({ request }))
}

/** Shows HTML of the host as a memo, for reading only. */
export function DisplayEditor({ html }: { html?: string }) {
  const [editor, setEditor] = useState<Editor | null>(null)
  const content = useRef<HTMLDivElement>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: later texts come as requests
  useEffect(() => {
    const created = createPageEditor({
      editable: false,
      content: html && cleanOutsideHtml(html),
      extensions: DisplayExtensionKit(),
      editorProps: {
        attributes: { class: 'simple-editor', 'aria-label': translate('memo.editor.display.content.hint') },
      },
    })
    if (html?.trim()) applySubpagePreviewId(created, { content: html })
    setEditor(created)
    return () => {
      created.destroy()
      useDisplayRequest.setState({ request: null })
    }
  }, [])

  const { request } = useDisplayRequest()
  useEffect(() => {
    const { format, content } = request ?? {}
    if (!editor || !request || format !== 'html' || typeof content !== 'string' || !content) return
    applySubpagePreviewId(editor, request)
    editor.commands.setContent(cleanOutsideHtml(content))
    getSubpageIndexController(editor)
      .ready()
      .catch(error => console.warn('[DisplayEditor] Subpage index load failed', error))
  }, [editor, request])

  return (
    <div className="simple-editor-wrapper">
      <div className="editor-main-content">{editor && <MemoContent editor={editor} ref={content} />}</div>
    </div>
  )
}
