import { create } from 'zustand'

interface RailState {
  /** The open thread. */
  selectedId: string | null
  /** The thread, or the new comment, whose input gets the focus: another object with each "Reply" or "Comment". */
  replyTo: { id: string } | null
  /** The comment that is being edited. */
  editingId: string | null
  /** What the user chose. Without a choice, the rail is open where there is room for it. */
  collapsed: boolean | null
}

/** What the user has open in the rail beside the text. */
export const useRailState = create<RailState>()(() => ({
  selectedId: null,
  replyTo: null,
  editingId: null,
  collapsed: null,
}))

export function selectThread(selectedId: string | null) {
  if (useRailState.getState().selectedId !== selectedId)
    useRailState.setState({ selectedId, replyTo: null, editingId: null })
}
