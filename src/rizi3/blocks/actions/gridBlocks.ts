import type { Editor } from '@tiptap/core'
import type { Fragment, Slice } from '@tiptap/pm/model'
import type { TextKey } from '../../shell/i18n.ts'

/** Transaction meta of a deletion that the user asked for in a block's menu: the database asks the server first. */
export const GRID_BLOCK_DELETE_META = 'gridBlockDeleteIntent'
/** Transaction meta of a deletion that the server knows of already. */
export const GRID_GUARD_BYPASS_META = 'gridGuardBypass'

/** The table that each pasted one was copied from, by their ids on the server. */
export const copiedFrom = new Map<string, string>()

interface TableIdentityStatus {
  /** The server refused the table for good. */
  terminal: boolean
  pending: boolean
}

type CopyRefusal = 'failed' | 'unavailable' | 'saving' | 'offline'

type GridCopyCheck =
  | { ok: true }
  | {
      ok: false
      reason: CopyRefusal
      /** Says why, for the user. */
      messageKey: TextKey
      errorCode: string
      blocked: { localId: string }[]
    }

const MESSAGES: Record<CopyRefusal, TextKey> = {
  failed: 'memo.database.copy.failed',
  unavailable: 'memo.database.copy.unavailable',
  saving: 'memo.database.copy.saving',
  offline: 'memo.database.copy.offline',
}

/** Whether the server knows every table in the content: a copy of another one would lead nowhere. */
export function checkGridTablesSaved(
  content: Fragment,
  options: { online: boolean; identityStatus(localId: string): TableIdentityStatus | null | undefined },
): GridCopyCheck {
  const blocked: { localId: string }[] = []
  content.descendants(node => {
    if (node.type.name !== 'gridTable') return true
    if (!isFilled(node.attrs.tableId))
      blocked.push({ localId: isFilled(node.attrs.localId) ? node.attrs.localId : '' })
    return false
  })
  if (!blocked.length) return { ok: true }
  const states = blocked.map(({ localId }) => (localId ? options.identityStatus(localId) : undefined))
  const reason: CopyRefusal = states.some(state => state?.terminal)
    ? 'failed'
    : !options.online
      ? 'offline'
      : states.some(state => !state?.pending)
        ? 'unavailable'
        : 'saving'
  const errorCode = `E_GRID_COPY_${reason.toUpperCase()}`
  return { ok: false, reason, messageKey: MESSAGES[reason], errorCode, blocked }
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== ''
}

/** What the database blocks of an editor do when they are copied or cut. */
interface GridBlockClipboard {
  /** With `showsToast`, a refusal is also told to the user. */
  inspectClipboard(content: Fragment, showsToast?: boolean): GridCopyCheck
  /** Takes the tables away on the server, then the blocks with `apply`. Answers whether that was done. */
  cut(slice: Slice, isStillValid: () => boolean, apply: () => void): Promise<boolean>
}

const clipboards = new WeakMap<Editor, GridBlockClipboard>()

/** Called by the database block of each editor that has one. */
export function registerGridBlockClipboard(editor: Editor, clipboard: GridBlockClipboard) {
  clipboards.set(editor, clipboard)
}

export function gridBlockClipboard(editor: Editor): GridBlockClipboard | undefined {
  return clipboards.get(editor)
}

/** Whether content may be copied out of this editor. */
export function guardGridTableCopy(editor: Editor, content: Fragment, showsToast = false): GridCopyCheck {
  return (
    clipboards.get(editor)?.inspectClipboard(content, showsToast) ??
    checkGridTablesSaved(content, { online: navigator.onLine, identityStatus: () => null })
  )
}
