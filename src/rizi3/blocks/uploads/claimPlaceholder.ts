import type { Editor } from '@tiptap/core'
import { useCallback, useSyncExternalStore } from 'react'
import { awarenessOf, getEditorSharedDoc } from '../../editing/yjs/sharedDocument.ts'

/** The awareness field with the node ids of the placeholders whose files come from that client. */
const FIELD = 'uploads'

const claimsOf = (state: Record<string, unknown> | null | undefined): readonly unknown[] => {
  const claims = state?.[FIELD]
  return Array.isArray(claims) ? claims : []
}

function awarenessFor(editor: Editor) {
  const shared = getEditorSharedDoc(editor)
  return shared && awarenessOf(shared)
}

/** Tells everybody in the memo that the files of a placeholder come from here, until it is released or the page closes. */
export function claimPlaceholder(editor: Editor, nodeId: string | null) {
  const awareness = awarenessFor(editor)
  const claims = claimsOf(awareness?.getLocalState())
  if (nodeId && !claims.includes(nodeId)) awareness?.setLocalStateField(FIELD, [...claims, nodeId])
}

export function releasePlaceholder(editor: Editor, nodeId: string | null) {
  const awareness = awarenessFor(editor)
  const claims = claimsOf(awareness?.getLocalState())
  if (claims.includes(nodeId))
    awareness?.setLocalStateField(
      FIELD,
      claims.filter(each => each !== nodeId),
    )
}

/** Whether somebody else who is present takes care of a placeholder. */
export function useIsClaimedByOthers(editor: Editor, nodeId: string | null): boolean {
  const subscribe = useCallback(
    (changed: () => void) => {
      const awareness = awarenessFor(editor)
      awareness?.on('change', changed)
      return () => awareness?.off('change', changed)
    },
    [editor],
  )
  return useSyncExternalStore(subscribe, () => {
    const awareness = awarenessFor(editor)
    const states = [...(awareness?.getStates() ?? [])]
    return states.some(
      ([client, state]) => client !== awareness!.clientID && claimsOf(state).includes(nodeId),
    )
  })
}
