import Delta, { type AttributeMap } from 'quill-delta'
import type { AttributePool, PoolEntry } from '../changeset/attributePool.ts'
import type { AttributedText } from '../changeset/compose.ts'
import { readOperations } from '../changeset/operations.ts'
import { type Changeset, unpack } from '../changeset/pack.ts'
import { fromPoolText, parsedJson } from './attributeText.ts'
import { isMemoBlotName } from './embeds.ts'

/** The change that a changeset makes, for the editor. */
export function changesetToDelta(changeset: string, pool: AttributePool): Delta {
  return toDelta(unpack(changeset), pool)
}

/** An attributed text as a document for the editor. */
export function textToDelta({ text, attribs }: AttributedText, pool: AttributePool): Delta {
  return toDelta({ operations: readOperations(attribs), bank: text }, pool)
}

function toDelta({ operations, bank }: Pick<Changeset, 'operations' | 'bank'>, pool: AttributePool): Delta {
  const delta = new Delta()
  let read = 0
  for (const { opcode, chars, attribs } of operations) {
    const { formats, embed } = readEntries(pool.entries(attribs))
    if (opcode === '-') {
      delta.delete(chars)
    } else if (opcode === '+') {
      const text = bank.slice(read, read + chars)
      read += chars
      if (embed) insertEmbeds(delta, text, embed, formats)
      else delta.insert(shown(text), formats)
    } else if (opcode !== '=') {
      console.log(`error Invalid changeset: Unknown opcode: ${JSON.stringify(opcode)}`)
    } else if (embed) {
      // Somebody gave an embed another value.
      insertEmbeds(delta, '*'.repeat(chars), embed, formats)
      delta.delete(chars)
    } else {
      delta.retain(chars, formats)
    }
  }
  return delta
}

function readEntries(entries: readonly PoolEntry[]) {
  const formats: AttributeMap = {}
  let embed: Record<string, unknown> | undefined
  for (const [name, text] of entries) {
    if (!isMemoBlotName(name)) formats[name] = fromPoolText(name, text)
    else if (text) embed ??= embedOf(name, text)
  }
  return { formats, embed }
}

/** A value that can't be read is still kept, by the embed for whatever the page can't show. */
function embedOf(name: string, text: string): Record<string, unknown> {
  const value = parsedJson(text)
  return value === undefined || value === null ? { 'unsupported-blot': text } : { [name]: value }
}

function insertEmbeds(delta: Delta, text: string, embed: Record<string, unknown>, formats: AttributeMap) {
  for (const character of text.split('')) delta.insert(character === '*' ? embed : shown(character), formats)
}

/**
 * The editor joins carriage returns with newlines and takes zero-width no-break spaces for its own marks. Others stand
 * in for them on the screen, one for one, so that every position stays right.
 */
function shown(text: string): string {
  return /[\r\ufeff]/.test(text) ? text.replaceAll('\r', ' ').replaceAll('\ufeff', '\u2060') : text
}
