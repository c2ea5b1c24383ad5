import { Fragment, type Mark, type Node, Slice } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'
import { linkTarget } from '../../editing/links/openLink.ts'

/**
 * Whether a paste handler may take the clipboard. Where text must stay as it is, in code and when it is pasted with
 * Shift, ProseMirror inserts it.
 */
export function mayTakePaste(view: EditorView): boolean {
  // Reads the private EditorView.input, as ProseMirror's own paste does: check when upgrading prosemirror-view.
  const { shiftKey, lastKeyCode } = (view as unknown as { input: Record<string, unknown> }).input
  const isPlainPaste = shiftKey && lastKeyCode !== INSERT_KEY
  return !isPlainPaste && !view.state.selection.$from.parent.type.spec.code
}

const INSERT_KEY = 45

/**
 * Inserts what a paste handler has made of the clipboard. It passes the filters and handlers that ProseMirror puts its
 * own slices through: tables, databases and columns rely on them.
 */
export function pasteSlice(view: EditorView, given: Slice) {
  let slice = withOpenableLinks(given)
  view.someProp('transformPasted', transform => {
    slice = transform(slice, view, false)
  })
  // Without a clipboard: this is for handlers of slices, not for those that read it in their own way. Like the "uiEvent" below, its
  // type isn't "paste".
  const event = new ClipboardEvent('pasteSlice')
  if (view.someProp('handlePaste', handle => handle(view, event, slice))) return
  const { tr } = view.state
  const isOneNode = !slice.openStart && !slice.openEnd && slice.content.childCount === 1
  if (isOneNode) tr.replaceSelectionWith(slice.content.firstChild!, false)
  else tr.replaceSelection(slice)
  // Not "paste", which would have Tiptap's paste rules look for Markdown in what has been parsed.
  view.dispatch(tr.scrollIntoView().setMeta('paste', true).setMeta('uiEvent', 'pasteSlice'))
}

/** Leaves only links that `openLink` would open. */
function withOpenableLinks({ content, openStart, openEnd }: Slice): Slice {
  const isOpenable = ({ type, attrs }: Mark) => type.name !== 'link' || linkTarget(attrs.href) !== null
  const filtered = (fragment: Fragment): Fragment => {
    const nodes: Node[] = []
    fragment.forEach(node => {
      const marked = node.marks.every(isOpenable) ? node : node.mark(node.marks.filter(isOpenable))
      nodes.push(node.isLeaf ? marked : marked.copy(filtered(node.content)))
    })
    return Fragment.from(nodes)
  }
  return new Slice(filtered(content), openStart, openEnd)
}
