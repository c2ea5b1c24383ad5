import type { OpenMemo } from '../../editing/features.ts'

/**
 * Scrolls to where somebody writes when the page gets lower, as it does when a phone's keyboard opens. Captions and the
 * cells of databases have fields of their own. Returns what ends it.
 */
export function keepCaretInSight({ editor }: OpenMemo): () => void {
  const { dom } = editor.view
  let height = innerHeight
  function follow() {
    const isLower = innerHeight < height
    height = innerHeight
    const { activeElement } = dom.getRootNode() as Document | ShadowRoot
    if (!isLower || !dom.contains(activeElement)) return
    if (activeElement === dom) editor.commands.scrollIntoView()
    else activeElement!.scrollIntoView({ block: 'nearest' })
  }
  addEventListener('resize', follow)
  return () => removeEventListener('resize', follow)
}
