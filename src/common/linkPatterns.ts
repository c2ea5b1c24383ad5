/** A web address in the text of a note. Full stops, commas and brackets at its end stay outside. */
export const termPatternHttp = /(?:https?:\/\/|www\.)[-\w+&@#/%?=~|!:,.;*()]*[-\w+&@#/%=~|]/gi

/** The four kinds of links that a memo knows, each as a pattern for `matchAll`. */
export interface MemoLinkPatterns {
  url: RegExp
  /** May begin with the character before the name; the name itself is then the last group. */
  www: RegExp
  email: RegExp
  domain: RegExp
}

// Lengths are bounded, so that no long run of letters or dots can hold up a page.
const EMAIL = /[\w.%+-]{1,64}@[a-z\d.-]{1,255}\.[a-z]{2,}/gi
const DOMAIN = String.raw`\b(?:[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?\.){1,10}[a-z]{2,}`

/**
 * The rest of an address. `inside` is what belongs to it only where more of it follows, as at the end it is the sentence's;
 * brackets belong to it only in pairs. Chinese and Japanese write no blank behind a mark, so theirs end it wherever they stand.
 */
function restOfAddress(inside: string, outside = ''): string {
  // The words behind a blank are no part of an address, however the blank is written.
  const letter = String.raw`(?!&nbsp;)[^\s<>"()。，、；：！？（）${inside}${outside}]`
  return String.raw`(?:[${inside}]*(?:${letter}|\((?:${letter}|[${inside}])*\)))+`
}

const IN_HTML = restOfAddress('.,:!?')
// A question mark begins a query, without which an address leads elsewhere.
const IN_TEXT = restOfAddress('.:?', "'`,;!")

/** How a memo finds links: inside HTML, as mere candidates in a text, and as the exact parts of a text to link. */
export const memoLinkPatterns: Readonly<Record<'html' | 'candidate' | 'match', MemoLinkPatterns>> = {
  html: {
    url: new RegExp(`https?://${IN_HTML}`, 'gi'),
    www: new RegExp(String.raw`www\.${IN_HTML}`, 'gi'),
    email: EMAIL,
    domain: new RegExp(String.raw`${DOMAIN}\b`, 'gi'),
  },
  candidate: {
    url: /https?:\/\/[^\s<>"'`]+/gi,
    www: /(?:^|[^/])(www\.[^\s<>"'`]+)/gi,
    email: EMAIL,
    domain: new RegExp(`${DOMAIN}(?=[\\s<>"'\`]|$)`, 'gi'),
  },
  match: {
    url: new RegExp(`https?://${IN_TEXT}`, 'gi'),
    www: new RegExp(String.raw`(?:^|[^/])(www\.${IN_TEXT})`, 'gi'),
    email: EMAIL,
    domain: new RegExp(`${DOMAIN}(?=[\\s<>"'\`,;!?]|$)`, 'gi'),
  },
}
