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
 * How a memo finds links: inside HTML, as mere candidates in a text, and as the exact parts of a text to link. Chinese and
 * Japanese write no blank behind a punctuation mark, so theirs end an address wherever they stand.
 */
export const memoLinkPatterns: Readonly<Record<'html' | 'candidate' | 'match', MemoLinkPatterns>> = {
  html: {
    // The words behind a blank are no part of an address, however the blank is written. Nor is the end of a sentence.
    url: /https?:\/\/(?:(?!&nbsp;)[^\s<>"。，、；：！？])*(?!&nbsp;)[^\s<>".,:!?。，、；：！？]/gi,
    www: /www\.(?:(?!&nbsp;)[^\s<>"。，、；：！？])*(?!&nbsp;)[^\s<>".,:!?。，、；：！？]/gi,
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
    // A question mark begins a query, without which an address leads elsewhere. At the end it belongs to the sentence, as
    // full stops and colons do.
    url: /https?:\/\/[^\s<>"'`,;!。，、；：！？]*[^\s<>"'`,;!?.:。，、；：！？]/gi,
    www: /(?:^|[^/])(www\.[^\s<>"'`,;!。，、；：！？]*[^\s<>"'`,;!?.:。，、；：！？])/gi,
    email: EMAIL,
    domain: new RegExp(`${DOMAIN}(?=[\\s<>"'\`,;!?]|$)`, 'gi'),
  },
}
