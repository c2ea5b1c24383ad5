import type { Editor } from '@tiptap/core'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { useCommentViewStore } from '../../shell/layoutStore.ts'
import { followAnchorTarget } from './followAnchorTarget.ts'
import { isAnchorLinkEnabled } from './isAnchorLinkEnabled.ts'
import { getCurrentLocalId, pendingAnchorLink, recordOpened } from './pendingAnchorLink.ts'
import { type AnchorLinkResult, findLinkTarget, scrollToAnchorLink } from './scrollToAnchorLink.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.anchorLink.consumed': { result: Exclude<AnchorLinkResult, 'ignored'> }
  }
}

/** How long a link waits for the server's content before it is tried with what is there, in ms. */
const PATIENCE = 1500

/**
 * Opens the links that the host gives, once the memo's content is there. Without the server, a link opens as soon as its
 * block is found: its text alone may stand elsewhere in what is still missing. Returns what ends it.
 */
export function openAnchorLinks(editor: Editor): () => void {
  let stopFollowing = () => {}
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The link that has had its early attempt. */
  let hurried: unknown

  function attempt(isEarly = false) {
    const { link } = pendingAnchorLink.getState()
    const { initContentDone, provider, connectionState } = useEditorStore.getState()
    const isOfThisMemo = !link?.localId || link.localId === getCurrentLocalId()
    if (!link || !isOfThisMemo || !initContentDone || !isAnchorLinkEnabled()) return
    const isSynced = !provider || connectionState.isSynced === true
    if (!isSynced && !isEarly) return hurry(link)
    const target = findLinkTarget(editor, link.anchor)
    if (!isSynced && (!target || target.level === 'fulltext')) return

    stopFollowing()
    recordOpened(link)
    pendingAnchorLink.setState({ link: null })
    const result = scrollToAnchorLink(editor, link.anchor)
    if (target) stopFollowing = followAnchorTarget(editor, link.anchor)
    if (result !== 'ignored') hostBus.emit('editor.anchorLink.consumed', { result })
  }

  function hurry(link: unknown) {
    if (hurried === link) return
    hurried = link
    clearTimeout(timer)
    timer = setTimeout(attempt, PATIENCE, true)
  }

  const ends = [
    pendingAnchorLink.subscribe(() => attempt()),
    useEditorStore.subscribe(() => attempt()),
    // The rail beside the text comes or goes, and all lines break anew.
    useCommentViewStore.subscribe(() => stopFollowing()),
  ]
  attempt()
  return () => {
    clearTimeout(timer)
    stopFollowing()
    for (const end of ends) end()
  }
}
