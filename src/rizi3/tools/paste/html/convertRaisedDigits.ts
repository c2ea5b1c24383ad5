const SIGNS = '0123456789+-−=()n'
const FORMS = {
  super: '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾ⁿ',
  sub: '₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎ₙ',
}

/** Writes raised and lowered numbers in signs of their own: a memo has no such text, and 10 to the 6th would become 106. */
export function convertRaisedDigits(body: HTMLElement) {
  for (const element of body.querySelectorAll<HTMLElement>('sup, sub, [style*="vertical-align"]')) {
    const form = { sup: 'super', sub: 'sub' }[element.localName] ?? element.style.verticalAlign
    const text = Array.from(element.textContent.trim())
    if ((form !== 'super' && form !== 'sub') || !text.every(sign => SIGNS.includes(sign))) continue
    element.textContent = text.map(sign => FORMS[form][SIGNS.indexOf(sign)]).join('')
  }
}
