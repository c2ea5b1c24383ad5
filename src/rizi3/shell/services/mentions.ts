import { hostBus } from '../bus/hostBus.ts'

interface ClickedMention {
  id: string
  label: string
  /** The editor context in which it stands, such as "DOCUMENT". */
  context: string
  /** Where the mention stands on the screen. */
  rect?: { top: number; left: number; width: number; height: number }
}

declare module '../bus/hostEvents.ts' {
  interface ToHost {
    /** Somebody was mentioned. `notify` says whether that person should hear of it. */
    'editor.mention.notify': { userId: string; notify: boolean; context: string }
    'editor.mention.click': ClickedMention
    /** Lets a mentioned person into the open memo. */
    'editor.mention.grant': { id: string; label: string; permission: 'view' | 'edit' }
  }
}

/** Tells the host that somebody was mentioned. Whether and how that person hears of it is the host's. */
export function notifyMentionedUser(userId: string, notify: boolean, context: string) {
  hostBus.emit('editor.mention.notify', { userId, notify, context })
}

export function reportMentionClick(mention: ClickedMention) {
  hostBus.emit('editor.mention.click', mention)
}

/** Asks the host to let a mentioned person into the open memo. */
export function requestMentionGrant(id: string, label: string, permission: 'view' | 'edit') {
  hostBus.emit('editor.mention.grant', { id, label, permission })
}
