import type { Editor, JSONContent } from '@tiptap/core'
import type * as Y from 'yjs'
import { randomId } from '../../../common/randomId.ts'
import { getHostProps, subscribeHostProps } from '../../shell/config/hostConfiguration.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { Platform } from '../../shell/platform.ts'
import { MeetingCardRegistry } from '../card/registry.ts'
import { MEETING_CARD } from './attributes.ts'

/** A block that the host wants in the memo from the start. */
interface HostCard {
  /** Its node type. */
  name: string
  attrs?: Record<string, unknown>
  /** A meeting card begins to record on its own. */
  autoStart?: boolean
}

const filled = new WeakSet<Y.Doc>()

/** Puts the host's first cards into the memo as soon as it is known what the memo holds, until the returned function is called. */
export function ensureInitComponents(editor: Editor, yDoc: Y.Doc): () => void {
  const look = () => {
    const cards = getHostProps()?.initComponents as HostCard[] | undefined
    if (cards?.length && !editor.isDestroyed && isContentKnown()) insertHostCards(editor, yDoc, cards)
  }
  const ends = [useEditorStore.subscribe(look), subscribeHostProps(look)]
  window.addEventListener('offline', look)
  look()
  return () => {
    for (const end of ends) end()
    window.removeEventListener('offline', look)
  }
}

/** Whoever inserts before the first sync may insert what the server has already. Offline, the host's state is all there is. */
function isContentKnown(): boolean {
  const { provider, connectionState, hostProps } = useEditorStore.getState()
  return (
    !provider || connectionState.isSynced === true || Boolean(hostProps?.stateBase64) || !navigator.onLine
  )
}

/** Adds the missing cards at the end of the memo, once for each shared document. Answers whether there were any. */
export function insertHostCards(editor: Editor, yDoc: Y.Doc, hostCards: readonly HostCard[]): boolean {
  if (filled.has(yDoc)) return false
  filled.add(yDoc)
  const cards = filterHostCards(editor, hostCards)
  if (!cards.length) return false
  const autoStart = Platform.isApp()
    ? cards.find(card => card.name === MEETING_CARD && card.autoStart)
    : undefined
  const content = cards.map((card): JSONContent => {
    const attrs = { ...card.attrs }
    if (card.name === MEETING_CARD) attrs.cardId ||= randomId()
    if (card === autoStart) MeetingCardRegistry.pendingAutoStart.add(String(attrs.cardId))
    return { type: card.name, attrs }
  })
  let isInserted = false
  yDoc.transact(() => {
    isInserted = editor.chain().insertContentAt(editor.state.doc.content.size, content).run()
  }, 'host.set')
  if (!isInserted) {
    filled.delete(yDoc)
    for (const { attrs } of content) MeetingCardRegistry.pendingAutoStart.delete(String(attrs?.cardId))
  }
  return isInserted
}

/** The host's cards that the memo doesn't hold yet. A memo with a meeting of its own gets none. */
function filterHostCards(editor: Editor, hostCards: readonly HostCard[]): HostCard[] {
  const known = hostCards.filter(({ name }) => name in editor.schema.nodes)
  const names = new Set(known.map(({ name }) => name))
  const existing: HostCard[] = []
  editor.state.doc.descendants(({ type, attrs }) => {
    if (names.has(type.name)) existing.push({ name: type.name, attrs })
    return true
  })
  const hasMeeting = existing.some(({ name }) => name === MEETING_CARD)
  /** Each block of the memo stands for one of the host's cards. */
  const consume = ({ name, attrs }: HostCard): boolean => {
    const id = attrs?.cardId
    const index = existing.findIndex(each => each.name === name && (!id || each.attrs?.cardId === id))
    if (index >= 0) existing.splice(index, 1)
    return index >= 0
  }
  const seen = new Set<string>()
  let hasMatchedMeeting = false
  const keyedFirst = known.filter(card => {
    if (!card.attrs?.cardId) return true
    const key = `${card.name} ${card.attrs.cardId}`
    if (seen.has(key)) return false
    seen.add(key)
    const isThere = consume(card)
    hasMatchedMeeting ||= isThere && card.name === MEETING_CARD
    return !isThere
  })
  if (hasMeeting && !hasMatchedMeeting) return []
  return keyedFirst.filter(card => card.attrs?.cardId || !consume(card))
}
