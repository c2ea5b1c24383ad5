import { besides, isBlock } from './convertEmptyLines.ts'

const HEADINGS = 'h1, h2, h3, h4, h5, h6'

/**
 * Has items of a list begin with a line of text, as a memo's do: a picture goes behind the text beside it, and a heading
 * becomes text. ProseMirror's parser would put an empty line before them, or a picture without text below the list.
 */
export function convertItemStarts(body: HTMLElement) {
  for (const item of body.querySelectorAll('li')) {
    const picture = firstIn(item, 'img')
    if (picture) moveBehindText(picture, item)
    const heading = firstIn(item, HEADINGS)
    if (!heading) continue
    const line = body.ownerDocument.createElement('p')
    line.append(...heading.childNodes)
    heading.replaceWith(line)
  }
}

/** The first of these elements, if the item begins with it. */
function firstIn(item: Element, selector: string): Element | null {
  const element = item.querySelector(selector)
  if (element?.closest('li, table, blockquote, pre') !== item) return null
  const range = item.ownerDocument.createRange()
  range.setStart(item, 0)
  range.setEndBefore(element)
  return range.toString().trim() ? null : element
}

function moveBehindText(picture: Element, item: Element) {
  let block = picture
  while (!besides(block, 'nextSibling') && block.parentElement !== item) block = block.parentElement!
  let last = besides(block, 'nextSibling')
  if (!last || (isBlock(last) && !/^(P|DIV|H\d)$/.test(last.nodeName)))
    return item.prepend(item.ownerDocument.createElement('p'))
  while (block.nextSibling !== last) block.nextSibling!.remove()
  while (!isBlock(last) && last.nextSibling && !isBlock(last.nextSibling)) last = last.nextSibling
  last.parentNode!.insertBefore(block, last.nextSibling)
}
