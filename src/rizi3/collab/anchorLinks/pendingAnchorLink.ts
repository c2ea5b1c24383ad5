import { create } from 'zustand'
import { useEditorStore } from '../../shell/editorStore.ts'

interface PendingAnchorLink {
  anchor: string
  /** The memo that the host's configuration names with the link. A command is for whichever memo is open. */
  localId?: string
}

/** The link that waits to be opened. */
export const pendingAnchorLink = create<{ link: PendingAnchorLink | null }>()(() => ({ link: null }))

/** The configuration's link that was opened last. It stays in the configuration as long as the memo is open. */
let opened: PendingAnchorLink | null = null

export function recordOpened(link: PendingAnchorLink) {
  if (link.localId) opened = link
}

export function getCurrentLocalId(): string {
  const { hostProps, docLocalId } = useEditorStore.getState()
  return hostProps?.docLocalId || docLocalId || ''
}

/** Takes the links of the host's configuration until the returned function is called. */
export function takeConfiguredLinks(): () => void {
  let last = ''
  function take() {
    const anchor = useEditorStore.getState().hostProps?.anchor
    const localId = getCurrentLocalId()
    if (opened && opened.localId !== localId) opened = null
    const isNew = last !== `${localId} ${anchor}`
    last = `${localId} ${anchor}`
    if (isNew && anchor && opened?.anchor !== anchor)
      pendingAnchorLink.setState({ link: { anchor, localId } })
  }
  take()
  return useEditorStore.subscribe(take)
}
