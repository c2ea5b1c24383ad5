import { isDevelopment } from '../../shell/environment.ts'

const TAG = '[MarkdownPaste][clipboard]'
const LONGEST = 2000
const INVISIBLE = /[\r\u00a0\u200b-\u200d\ufeff\u2028\u2029]/g

/** Tells what a clipboard offers, for finding out why a paste went wrong. What it holds is told in development only. */
export function logClipboardDiagnostics(clipboard: DataTransfer | null) {
  if (!clipboard) return console.log(`${TAG} clipboardData 为空`)
  console.log(`${TAG} types =`, [...clipboard.types])
  const usual = ['text/plain', 'text/html', 'text/rtf', 'text/uri-list', 'text/json']
  for (const type of new Set([...clipboard.types, ...usual])) {
    const data = read(clipboard, type)
    if (!data) continue
    const isShown = isDevelopment() && /^text\/(plain|html)$/.test(type)
    const content = data.length > LONGEST ? `${data.slice(0, LONGEST)}…<截断>` : data
    console.log(`${TAG}   ${type} (len=${data.length})${isShown ? `:\n${content}` : ''}`)
  }
  const counts: Record<string, number> = {}
  for (const [character] of read(clipboard, 'text/plain').matchAll(INVISIBLE)) {
    const code = `U+${character.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}`
    counts[code] = (counts[code] ?? 0) + 1
  }
  if (Object.keys(counts).length) console.warn(`${TAG}   ⚠️ text/plain 含不可见字符:`, counts)
  const items = [...clipboard.items]
  if (items.length)
    console.log(
      `${TAG} items =`,
      items.map(({ kind, type }) => ({ kind, type })),
    )
}

function read(clipboard: DataTransfer, type: string): string {
  try {
    return clipboard.getData(type)
  } catch (error) {
    console.log(`${TAG}   ${type}: <getData 抛错>`, error)
    return ''
  }
}
