import type { Editor } from '@tiptap/core'
import { type createContentComponent, EditorContext } from '@tiptap/react'
import { type ComponentProps, type RefObject, useLayoutEffect, useMemo, useSyncExternalStore } from 'react'
import { keepReadingPlace } from '../../editing/view/keepReadingPlace.ts'
import { ErrorBoundary } from '../../ui/ErrorBoundary.tsx'

type WithBlockViews = Editor & { contentComponent: ReturnType<typeof createContentComponent> }

interface MemoContentProps extends ComponentProps<'div'> {
  editor: Editor
  /** Until it is true, the text's place stays empty. */
  isShown?: boolean
  ref: RefObject<HTMLDivElement | null>
}

/**
 * Mounts the editor with its React node views. Tiptap's EditorContent would render the whole memo a second time. Uses the
 * internal `contentComponent` and `isEditorContentInitialized`: check when upgrading @tiptap/react.
 */
export function MemoContent({ editor, isShown = true, ref, ...props }: MemoContentProps) {
  const { contentComponent } = editor as WithBlockViews
  const blockViews = useSyncExternalStore(contentComponent.subscribe, contentComponent.getSnapshot)
  const context = useMemo(() => ({ editor }), [editor])

  useLayoutEffect(() => {
    if (!isShown) return
    ref.current!.append(editor.view.dom)
    // ProseMirror caches the document or shadow root that it is in.
    editor.view.updateRoot()
    Object.assign(editor, { isEditorContentInitialized: true })
    return keepReadingPlace(editor)
  }, [editor, ref, isShown])

  return (
    <EditorContext value={context}>
      <div ref={ref} {...props} />
      {Object.entries(blockViews).map(([key, blockView]) => (
        <ErrorBoundary key={key} fallback={null} reportType="MemoBlockFailed">
          {blockView}
        </ErrorBoundary>
      ))}
    </EditorContext>
  )
}
