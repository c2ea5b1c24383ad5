import { orderedListMarkerText } from '../../export/listMarkers.ts'

/** How an item is counted: by the `type` that lists have in HTML. */
interface Count {
  type: string
  value: number
}

interface OpenList {
  level: number
  list: HTMLElement
  /** That of the last item. Without one it has a bullet. */
  count?: Count
}

/**
 * Makes lists of Word's list paragraphs. Each names its level in the style `mso-list`, which browsers don't know, and
 * begins with its marker as text. There it stays where no list can show it, as `§ 2` and `1.1`.
 */
export function convertWordLists(body: HTMLElement) {
  /** The list that goes on, and those around it. */
  let open: OpenList[] = []
  for (const paragraph of body.querySelectorAll('[style*="mso-list"]')) {
    const level = Number(/mso-list:[^;]*\blevel(\d+)/.exec(paragraph.getAttribute('style')!)?.[1])
    const marker = paragraph.querySelector('[style*="mso-list:Ignore" i]')
    if (!level || !marker) continue
    const isHeading = paragraph.localName !== 'p'
    if (isHeading || paragraph.previousElementSibling !== open[0]?.list) open = []
    while (open.length && open.at(-1)!.level > level) open.pop()
    const last = open.at(-1)?.level === level ? open.pop() : undefined
    const itemAround = open.at(-1)?.list.lastElementChild

    const text = marker.textContent.trim()
    const counts = countsOf(text)
    if (isHeading || (!counts.length && !BULLET.test(text))) {
      marker.textContent = `${text} `
      itemAround?.append(paragraph)
      continue
    }
    const next = counts.find(
      ({ type, value }) => type === last?.count?.type && value === last.count.value + 1,
    )
    const count = next ?? counts[0]
    const isNext = next || (!count && last && !last.count)
    const list = isNext ? last!.list : createList(body.ownerDocument, count)
    if (!isNext && itemAround) itemAround.append(list)
    else if (!isNext) paragraph.before(list)
    open.push({ level, list, count })
    marker.remove()
    const item = body.ownerDocument.createElement('li')
    item.append(paragraph)
    list.append(item)
  }
}

function createList(document: Document, count: Count | undefined): HTMLElement {
  const list = document.createElement(count ? 'ol' : 'ul')
  if (count) Object.assign(list, { type: count.type, start: count.value })
  return list
}

/** Signs, or a letter of a font of signs. */
const BULLET = /^(\p{L}|[^\p{L}\p{N}]+)$/u

const CHINESE = ['', ...'一二三四五六七八九']
const inChinese = (value: number) => {
  const tens = Math.floor(value / 10)
  return (tens > 1 ? CHINESE[tens] : '') + (tens ? '十' : '') + CHINESE[value % 10]
}

/** What counts with letters, by type. `i.` is the first roman number, unless an `h.` stands above it. */
const LETTERS: readonly (readonly [string, (value: number) => string])[] = [
  ['1', inChinese],
  ['i', value => orderedListMarkerText(value, 'lower-roman')],
  ['I', value => orderedListMarkerText(value, 'upper-roman')],
  ['a', value => orderedListMarkerText(value, 'lower-alpha')],
  ['A', value => orderedListMarkerText(value, 'upper-alpha')],
]
const NUMBERS = Array.from({ length: 49 }, (_, at) => at + 1)

/** What a marker may mean: `3.`, `(a)`, `（1）`, `一、`, `①`. */
function countsOf(marker: string): Count[] {
  const [, digits, letters] =
    /^\(?(?:(\d+)|(\p{L}+)(?=[.)、:]))[.)、:]?$/u.exec(marker.normalize('NFKC')) ?? []
  if (digits) return [{ type: '1', value: Number(digits) }]
  return LETTERS.flatMap(([type, write]) => {
    const value = NUMBERS.find(number => write(number).replace('.', '') === letters)
    return value ? [{ type, value }] : []
  })
}
