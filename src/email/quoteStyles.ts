/** Keeps the style sheets of an answered mail off the reply around it. The text of the sheets stays as it came. */
export function scopeQuoteStyles(quote: Element) {
  for (const style of quote.querySelectorAll('style')) scopeRules(style.sheet?.cssRules ?? [])
}

function scopeRules(rules: Iterable<CSSRule>) {
  for (const rule of rules) {
    if (rule instanceof CSSStyleRule) rule.selectorText = splitSelectors(rule.selectorText).map(scoped).join()
    else if (rule instanceof CSSMediaRule) scopeRules(rule.cssRules)
  }
}

/** Matches what the selector matches, inside an answered mail only. Pseudo-elements must stay last. */
function scoped(selector: string): string {
  const end = selector.search(/::[^\s)]*$/)
  const subject = end < 0 ? selector : selector.slice(0, end)
  return `${subject}:where(.quoted-mail *)${selector.slice(subject.length)}`
}

/** The selectors of a list. Commas also stand in strings and in functions such as `:is()`. */
function splitSelectors(list: string): string[] {
  return list.match(/("(\\.|[^"\\])*"|\((?:[^()"]|"(\\.|[^"\\])*"|\([^()]*\))*\)|\\.|[^,])+/g) ?? []
}
