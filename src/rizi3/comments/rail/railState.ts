import { create } from 'zustand'

interface RailState {
  /** The open thread. */
  selectedId: string | null
  /** The thread whose reply input gets the focus. */
  replyingId: string | null
  /** The comment that is being edited. */
  editingId: string | null
  collapsed: boolean
}

/** What the user has open in the rail beside the text. */
export const useRailState = create<RailState>()(() => ({
  selectedId: null,
  replyingId: null,
  editingId: null,
  collapsed: false,
}))

export function selectThread(selectedId: string | null) {
  if (useRailState.getState().selectedId !== selectedId)
    useRailState.setState({ selectedId, replyingId: null, editingId: null })
}
