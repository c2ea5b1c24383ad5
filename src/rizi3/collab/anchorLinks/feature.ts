import type { Feature, OpenMemo } from '../../editing/features.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { Platform } from '../../shell/platform.ts'
import { retryImport } from '../../shell/retryImport.ts'
import { copyLink } from './copyLink.ts'
import { pendingAnchorLink, takeConfiguredLinks } from './pendingAnchorLink.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    /** The app's own button for a link to the selection. */
    'editor.anchorLink.copy': { anchor?: string }
  }
}

/** Links to a place in a memo: copied here, opened wherever the host says so. */
export const anchorLinks: Feature = {
  hostCommands: {
    'editor.scroll.toAnchor'(_editor, { anchor }) {
      if (typeof anchor === 'string' && anchor) pendingAnchorLink.setState({ link: { anchor } })
    },
  },
  companions: {
    anchorLinkCopy({ editor }) {
      // On the container's bus, the page would hear its own request.
      if (!Platform.isApp()) return () => {}
      return hostBus.on('editor.anchorLink.copy', ({ anchor }) => {
        if (!anchor) void copyLink(editor)
      })
    },
    anchorLinks: openLinksOnDemand,
  },
}

/** Loads what opens links when there is one. */
function openLinksOnDemand({ editor }: OpenMemo): () => void {
  let isOver = false
  let isLoading = false
  let end = () => {}
  async function load() {
    if (isLoading || !pendingAnchorLink.getState().link) return
    isLoading = true
    const { openAnchorLinks } = await retryImport(() => import('./openAnchorLinks.ts'))
    if (!isOver) end = openAnchorLinks(editor)
  }
  const endWaiting = pendingAnchorLink.subscribe(load)
  const endTaking = takeConfiguredLinks()
  void load()
  return () => {
    isOver = true
    endWaiting()
    endTaking()
    end()
  }
}
