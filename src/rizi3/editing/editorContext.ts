/** The editor that an extension serves: a memo, the notes of a meeting card, or a comment. */
export type EditorContext = 'DOCUMENT' | 'AI_MEETING' | 'COMMENT'
