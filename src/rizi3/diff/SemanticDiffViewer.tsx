import { Extension, type Extensions, getSchema, type JSONContent } from '@tiptap/core'
import { EditorContent, useEditor } from '@tiptap/react'
import { useEffect, useMemo, useRef, useState } from 'react'
import { textBlocks } from '../kits/textParts.ts'
import { translate } from '../shell/i18n.ts'
import { BusyIndicator } from '../ui/controls/BusyIndicator.tsx'
import { addStyles } from '../ui/styleRoot.ts'
import diffStyles from './diff.css?inline'
import { knownContent } from './knownContent.ts'
import { type DiffResult, SemanticDiffEngine } from './semanticDiffEngine.ts'
import { applyDiffResult, createSemanticDiffPlugin } from './semanticDiffPlugin.ts'

addStyles(diffStyles)

interface SemanticDiffViewerProps {
  oldDoc: JSONContent
  newDoc: JSONContent
  /** The editor kit of the documents. Without it, they hold text blocks only. */
  extensions?: Extensions
  showDeleted?: boolean
  showModifications?: boolean
  classPrefix?: string
  onError?(error: Error): void
  onDiffComplete?(result: DiffResult): void
}

const TEXT_ONLY = textBlocks({ undoRedo: false })

/** Shows the newer of two documents for reading only, with marks where it differs from the older one. */
export function SemanticDiffViewer({
  oldDoc,
  newDoc,
  extensions = TEXT_ONLY,
  ...options
}: SemanticDiffViewerProps) {
  const { showDeleted = true, showModifications = true, classPrefix = 'pm-diff' } = options
  const [isReady, setReady] = useState(false)
  const hasFailed = useRef(false)
  const { older, newer } = useMemo(() => {
    const schema = getSchema(extensions)
    return { older: knownContent(oldDoc, schema), newer: knownContent(newDoc, schema) }
  }, [oldDoc, newDoc, extensions])
  const versions = JSON.stringify([older, newer])

  const editor = useEditor(
    {
      immediatelyRender: false,
      shouldRerenderOnTransaction: false,
      injectCSS: false,
      editable: false,
      content: newer,
      extensions: [
        ...extensions,
        Extension.create({
          name: 'diffPluginContainer',
          addProseMirrorPlugins: () => [
            createSemanticDiffPlugin({
              enabled: false,
              decorationOptions: { classPrefix, showDeleted, showModifications },
              serializerOptions: { classPrefix },
            }),
          ],
        }),
      ],
      editorProps: {
        attributes: { class: 'pm-diff-editor', 'aria-label': translate('memo.editor.display.content.hint') },
      },
    },
    [versions],
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new editor is made for each pair of versions
  useEffect(() => {
    if (!editor) return
    if (!hasFailed.current) {
      try {
        const result = new SemanticDiffEngine(editor.schema).computeDiff(older, newer)
        applyDiffResult(editor.view, result)
        options.onDiffComplete?.(result)
      } catch (error) {
        console.warn('[SemanticDiffViewer]', error)
        hasFailed.current = true
        options.onError?.(error instanceof Error ? error : new Error('Failed to compute diff'))
      }
    }
    setReady(true)
  }, [editor])

  if (!isReady) {
    return (
      <div className="pm-diff-loading">
        <BusyIndicator />
      </div>
    )
  }
  return (
    <div className="pm-diff-container">
      <EditorContent editor={editor} className="pm-diff-content" />
    </div>
  )
}
