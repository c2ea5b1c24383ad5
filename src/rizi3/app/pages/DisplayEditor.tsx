import type { Editor } from '@tiptap/core'
import { useEffect, useRef, useState } from 'react'
import { DisplayExtensionKit } from '../../kits/displayKit.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { translate } from '../../shell/i18n.ts'
import { createPageEditor } from '../editor/createPageEditor.ts'
import { MemoContent } from '../layout/MemoContent.tsx'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    /** Shows another text in a page that only displays one. */
    'editor.content.set.request': { format?: string; content?: unknown }
  }
}

/** Shows HTML of the host as a memo, for reading only. */
export function DisplayEditor({ html }: { html?: string }) {
  const [editor, setEditor] = useState<Editor | null>(null)
  const content = useRef<HTMLDivElement>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: later texts come as requests
  useEffect(() => {
    const created = createPageEditor({
      editable: false,
      content: html,
      extensions: DisplayExtensionKit(),
      editorProps: {
        attributes: { class: 'simple-editor', 'aria-label': translate('memo.editor.display.content.hint') },
      },
    })
    setEditor(created)
    const stopListening = hostBus.on('editor.content.set.request', ({ format, content }) => {
      if (format === 'html' && typeof content === 'string' && content) created.commands.setContent(content)
    })
    return () => {
      stopListening()
      created.destroy()
    }
  }, [])

  return (
    <div className="simple-editor-wrapper">
      <div className="editor-main-content">{editor && <MemoContent editor={editor} ref={content} />}</div>
    </div>
  )
}
