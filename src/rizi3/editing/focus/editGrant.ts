import type { Editor, Range } from '@tiptap/core'
import { Platform } from '../../shell/platform.ts'
import { pageSelection } from '../selection/pageSelection.ts'

interface EditGrant {
  isGranted(): boolean
  /** Calls back whenever that changes, until the returned function is called. */
  subscribe(changed: () => void): () => void
}

const grants = new WeakMap<Editor, EditGrant>()

/**
 * Lets the page be written in only while the app grants it, so that a touch brings up no keyboard. The editor stays
 * editable: the app's own buttons go on working. Other hosts grant nothing and forbid nothing.
 */
export function installEditGrantGuard(editor: Editor, grant: EditGrant): () => void {
  if (!Platform.isApp() || !(Platform.isIOS() || Platform.isAndroid())) return () => {}
  const { dom } = editor.view
  const set = (isWritable: boolean) => {
    if (dom.contentEditable !== String(isWritable)) dom.contentEditable = String(isWritable)
  }
  const follow = () => set(editor.isEditable && grant.isGranted())
  // ProseMirror sets the attribute, too.
  const observer = new MutationObserver(follow)
  observer.observe(dom, { attributeFilter: ['contenteditable'] })
  const end = grant.subscribe(follow)
  grants.set(editor, grant)
  follow()
  return () => {
    observer.disconnect()
    end()
    if (grants.get(editor) === grant) grants.delete(editor)
    if (!editor.isDestroyed) set(editor.isEditable)
  }
}

/**
 * What the person selected in a page that may not be written in now: the editor doesn't hear of that. Null when the
 * editor's own selection counts; undefined when nothing is selected.
 */
export function getUngrantedSelectionRange(editor: Editor): Range | null | undefined {
  if (editor.isDestroyed || grants.get(editor)?.isGranted() !== false) return null
  const { view } = editor
  const selection = pageSelection(view)
  const { anchorNode, focusNode } = selection ?? {}
  if (!selection || !anchorNode || !focusNode) return undefined
  if (!view.dom.contains(anchorNode) || !view.dom.contains(focusNode)) return undefined
  const edges = [
    view.posAtDOM(anchorNode, selection.anchorOffset),
    view.posAtDOM(focusNode, selection.focusOffset),
  ]
  const [from, to] = edges.sort((one, other) => one - other)
  return from < to ? { from, to } : undefined
}
