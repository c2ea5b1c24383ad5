import { splitTexSegments } from '../formulaSegments.ts'

/** Makes formulas of the TeX in the text of pasted HTML. */
export function convertTexInHtml(body: HTMLElement) {
  const { ownerDocument } = body
  const walker = ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  for (const text of texts) {
    if (!/\$|\\[[(]/.test(text.data) || text.parentElement?.closest('code, pre, style, [data-type]')) continue
    const segments = splitTexSegments(text.data)
    if (segments.length === 1 && typeof segments[0] === 'string') continue
    const nodes = segments.map(segment => {
      if (typeof segment === 'string') return segment
      const formula = ownerDocument.createElement('span')
      formula.dataset.type = 'katex'
      formula.setAttribute('text', segment.latex)
      return formula
    })
    text.replaceWith(...nodes)
  }
}
