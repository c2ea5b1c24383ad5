import type * as Y from 'yjs'

/** One recording of a meeting card, in the order of recording. */
export interface AiMeetingAudioEntry {
  /** Of the uploaded file, or in the scheme `local:` of one on this device. */
  url: string
  source?: string
}

const AUDIOS = 'aiMeetingAudios'

/** The valid entries of a list or of its JSON text; null when there are none. */
export function parseAudioEntries(value: unknown): AiMeetingAudioEntry[] | null {
  let list = value
  if (typeof value === 'string') {
    try {
      list = JSON.parse(value)
    } catch {
      return null
    }
  }
  const entries = Array.isArray(list) ? dedupeAudioEntries(list) : []
  return entries.length ? entries : null
}

function dedupeAudioEntries(list: readonly unknown[] = []): AiMeetingAudioEntry[] {
  const byUrl = new Map<string, AiMeetingAudioEntry>()
  for (const entry of list) if (isEntry(entry) && !byUrl.has(entry.url)) byUrl.set(entry.url, entry)
  return [...byUrl.values()]
}

function isEntry(value: unknown): value is AiMeetingAudioEntry {
  const url = (value as AiMeetingAudioEntry | null)?.url
  return typeof url === 'string' && url !== ''
}

export function toClientAudioEntries(urls: readonly unknown[] = []): AiMeetingAudioEntry[] {
  return urls.flatMap(url => (typeof url === 'string' && url ? [{ url, source: 'client' }] : []))
}

/** What the shared document holds for a card: the same value until it changes. `parseAudioEntries` reads it. */
export function storedAudioEntries(document: Y.Doc | undefined, cardId: string): unknown {
  return cardId ? document?.getMap(AUDIOS).get(cardId) : undefined
}

/** What the shared document says of a card's recordings; null when it says nothing. */
export function readCardAudioEntries(
  document: Y.Doc | undefined,
  cardId: string,
): AiMeetingAudioEntry[] | null {
  return parseAudioEntries(storedAudioEntries(document, cardId))
}

export function writeCardAudioEntries(
  document: Y.Doc,
  cardId: string,
  entries: readonly AiMeetingAudioEntry[],
): AiMeetingAudioEntry[] {
  const stored = dedupeAudioEntries(entries)
  document.getMap(AUDIOS).set(cardId, stored)
  return stored
}

export function observeCardAudioEntries(document: Y.Doc, changed: () => void): () => void {
  const audios = document.getMap(AUDIOS)
  audios.observe(changed)
  return () => audios.unobserve(changed)
}
