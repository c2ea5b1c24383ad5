/** What the target of a link begins with. The address in its text may lack it. */
const SCHEME = /^(https?:\/\/|mailto:)?/i
/** The rest of an address. Marks at its end are the sentence's. Chinese and Japanese go on behind it without a blank. */
const REST = /^([.:?]*[^\s.:?,;!'"()<>\u2000-\uffff])*/

/** Lets a link that leads to the address in its text lead to the one that the user corrects there. */
export function followCorrectedAddresses() {
  const corrected = new WeakSet<Element>()
  const noteLinkAround = (place?: Node | null) => {
    const link = linkAround(place)
    if (link && withoutScheme(link.getAttribute('href')!) === withoutScheme(link.textContent))
      corrected.add(link)
  }
  document.addEventListener('beforeinput', event => {
    const place = event.getTargetRanges()[0]?.startContainer
    // Enter parts a link. Both parts lead on where the whole did.
    if (event.inputType !== 'insertParagraph') noteLinkAround(place)
    if (place instanceof Text) typeOverLink(event, place)
  })
  // What the page itself inserts has no `beforeinput` in Chromium.
  document.addEventListener('paste', () => noteLinkAround(getSelection()!.anchorNode), { capture: true })
  document.addEventListener('input', () => {
    // Undo also changes links far from the caret.
    for (const link of document.links) if (corrected.has(link)) follow(link)
  })
}

const linkAround = (place?: Node | null) => place?.parentElement?.closest('a[href]')

/** Browsers would let the first letter that replaces the text of a link lead to its address, unless that text is in two nodes. */
function typeOverLink(event: InputEvent, text: Text) {
  const { inputType, data } = event
  const selection = getSelection()!
  // Safari also calls pasted HTML `insertText`, without data.
  if (inputType !== 'insertText' || !data || selection.isCollapsed) return
  if (text.data !== String(selection) || text.data !== linkAround(text)?.textContent) return
  event.preventDefault()
  const rest = text.splitText(1)
  selection.setBaseAndExtent(text, 0, rest, rest.length)
  document.execCommand('insertText', false, data)
}

function follow(link: Element) {
  const { nextSibling: next, textContent: text } = link
  // Browsers write what is typed at a link's end behind it.
  const written = next instanceof Text ? text + REST.exec(next.data)![0] : text
  const [address] = /^\S+[./]\S*/.exec(written) ?? []
  if (!address) return
  const scheme = SCHEME.exec(address)![0] ? '' : SCHEME.exec(link.getAttribute('href')!)![0]
  link.setAttribute('href', scheme + address)
}

/** Browsers add the slash at the end. */
function withoutScheme(address: string): string {
  return address.replace(SCHEME, '').replace(/\/$/, '')
}
