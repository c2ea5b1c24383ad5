/** One place of the development host: a page of the app with the host's side of it. */
export interface Room {
  /** Its part of the address, after the hash. */
  id: string
  title: string
  /** Fills the element; gives back what empties it again. */
  open(element: HTMLElement): (() => void) | Promise<() => void>
}

/** Every room, in the order of the list on the left. A new one joins with one line and loads when it is opened. */
export const rooms: readonly Room[] = [
  { id: 'memo', title: 'Memo', open: async room => (await import('./memoRoom.ts')).openMemoRoom(room) },
  {
    id: 'old-memo',
    title: 'Old memo',
    open: async room => (await import('./oldMemo/room.ts')).openOldMemoRoom(room),
  },
  { id: 'note', title: 'Note', open: async room => (await import('./noteRoom.ts')).openNoteRoom(room) },
  { id: 'mail', title: 'Mail', open: async room => (await import('./emailRoom.ts')).openEmailRoom(room) },
  { id: 'pdf', title: 'PDF viewer', open: async room => (await import('./pdfRoom.ts')).openPdfRoom(room) },
  {
    id: 'recording',
    title: 'Recording',
    open: async room => (await import('./recordingRoom.ts')).openRecordingRoom(room),
  },
  { id: 'table', title: 'Table', open: async room => (await import('./table/room.ts')).openTableRoom(room) },
  {
    id: 'controls',
    title: 'Controls',
    open: async element => (await import('./controlsRoom.ts')).openControlsRoom(element),
  },
  {
    id: 'host-side',
    title: 'Host side',
    open: async element => (await import('./hostSideRoom.ts')).openHostSideRoom(element),
  },
]
