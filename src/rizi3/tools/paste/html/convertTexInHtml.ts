import { splitTexSegments } from '../formulaSegments.ts'

/** Makes formulas of the TeX in the text of pasted HTML, and of what KaTeX has drawn: it writes the TeX beside it. */
export function convertTexInHtml(body: HTMLElement) {
  const { ownerDocument } = body
  const createFormula = (latex: string) => {
    const formula = ownerDocument.createElement('span')
    formula.dataset.type = 'katex'
    formula.setAttribute('text', latex)
    // Editors without formulas show the TeX.
    formula.textContent = `$${latex}$`
    return formula
  }
  for (const math of body.querySelectorAll('math')) {
    const latex = math.querySelector('annotation')?.textContent.trim()
    if (latex) (math.closest('.katex') ?? math).replaceWith(createFormula(latex))
    else math.remove()
  }
  const walker = ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  for (const text of texts) {
    if (!/\$|\\[[(]/.test(text.data) || text.parentElement?.closest('code, pre, style, [data-type]')) continue
    const segments = splitTexSegments(text.data)
    if (segments.length === 1 && typeof segments[0] === 'string') continue
    text.replaceWith(
      ...segments.map(segment => (typeof segment === 'string' ? segment : createFormula(segment.latex))),
    )
  }
}
