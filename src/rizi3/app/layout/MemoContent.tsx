import type { Editor } from '@tiptap/core'
import { type createContentComponent, EditorContext } from '@tiptap/react'
import { type ComponentProps, type RefObject, useLayoutEffect, useMemo, useSyncExternalStore } from 'react'

type WithBlockViews = Editor & { contentComponent: ReturnType<typeof createContentComponent> }

type MemoContentProps = ComponentProps<'div'> & { editor: Editor; ref: RefObject<HTMLDivElement | null> }

/**
 * Puts the editor into the page, together with the blocks that are drawn by components. The framework's own component
 * would draw the whole memo a second time.
 */
export function MemoContent({ editor, ref, ...props }: MemoContentProps) {
  const { contentComponent } = editor as WithBlockViews
  const blockViews = useSyncExternalStore(contentComponent.subscribe, contentComponent.getSnapshot)
  const context = useMemo(() => ({ editor }), [editor])

  useLayoutEffect(() => {
    ref.current!.append(editor.view.dom)
    // It remembers the document or shadow root around it.
    editor.view.updateRoot()
    Object.assign(editor, { isEditorContentInitialized: true })
  }, [editor, ref])

  return (
    <EditorContext value={context}>
      <div ref={ref} {...props} />
      {Object.values(blockViews)}
    </EditorContext>
  )
}
