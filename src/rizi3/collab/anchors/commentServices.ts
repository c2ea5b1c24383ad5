import type { Editor } from '@tiptap/core'
import { useCallback, useSyncExternalStore } from 'react'
import { createEmitter } from '../../../common/createEmitter.ts'
import type { CommentAnchor } from './commentAnchor.ts'

/** What blocks, menus and toolbars use of the comments. */
export interface CommentServices {
  /** Whether somebody can comment in this editor now. */
  isCommentAvailable(editor: Editor): boolean
  /** The host or the user has hidden all comments. */
  areCommentsHidden(): boolean
  /** Calls back when one of the two answers may have changed, until the returned function is called. */
  subscribe(changed: () => void): () => void
  /** Begins a comment on the whole block at the position. A card is named by its id. Answers whether it could. */
  openBlockComment(editor: Editor, position: number, type: string, cardId: string | null): boolean
  /** Begins a comment on an anchor, wherever the host has people write comments. */
  startComment(editor: Editor, anchor: CommentAnchor, anchorText: string): void
}

let services: CommentServices | undefined
const changes = createEmitter()

/** Called once by the comments. Until then, nothing can be commented on. */
export function registerCommentServices(comments: CommentServices) {
  services = comments
  comments.subscribe(changes.emit)
}

export const isCommentAvailable = (editor: Editor) => services?.isCommentAvailable(editor) ?? false

export const areCommentsHidden = () => services?.areCommentsHidden() ?? true

export const openBlockComment: CommentServices['openBlockComment'] = (...block) =>
  services?.openBlockComment(...block) ?? false

export const startComment: CommentServices['startComment'] = (...comment) =>
  services?.startComment(...comment)

export const subscribeCommentServices = changes.subscribe

export function useCommentAvailable(editor: Editor): boolean {
  return useSyncExternalStore(
    subscribeCommentServices,
    useCallback(() => isCommentAvailable(editor), [editor]),
  )
}
