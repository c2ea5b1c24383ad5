/** What an address may hold. The full stop behind it is the sentence's. */
const ADDRESS = /^[-\w+&@#/%?=~|:.]*[-\w+&@#/%=~|]/
const SCHEME = /^(https?:\/\/|mailto:)?/i

/** Lets a link that leads to the address in its text lead to the one that the user corrects there. */
export function followCorrectedAddresses() {
  const following = new WeakSet<Element>()
  const follow = () => {
    for (const link of linksBesideSelection()) {
      const { nextSibling: next, textContent: text } = link
      // Browsers write what is typed at a link's end behind it.
      const [address] = ADDRESS.exec(next instanceof Text ? text + next.data : text) ?? ['']
      const target = link.getAttribute('href')!
      if (withoutScheme(target) === withoutScheme(address)) following.add(link)
      else if (following.has(link) && isParted(target)) following.delete(link)
      else if (following.has(link) && /[./]/.test(address))
        link.setAttribute('href', SCHEME.exec(address)![0] ? address : SCHEME.exec(target)![0] + address)
    }
  }
  document.addEventListener('beforeinput', ({ inputType }) => {
    const selected = String(getSelection())
    const isReplaced = (link: Element) => link.textContent && selected.includes(link.textContent)
    // Browsers would let the first letter that replaces a link lead to its address.
    if (inputType === 'insertText' && selected && linksBesideSelection().some(isReplaced))
      document.execCommand('unlink')
  })
  document.addEventListener('input', follow)
  // Quill deletes some letters itself, which is no input.
  document.addEventListener('selectionchange', follow)
}

/** What stands within a line of a note, mail or memo. */
const WITHIN_LINE = 'a, a *, b, em, font, i, s, span, strong, u'

function linksBesideSelection(): Element[] {
  const selection = getSelection()
  if (!selection?.rangeCount) return []
  const { commonAncestorContainer: place } = selection.getRangeAt(0)
  const around = (place instanceof Element ? place : place.parentElement)?.closest(`:not(${WITHIN_LINE})`)
  return around instanceof HTMLElement && around.isContentEditable
    ? [...around.querySelectorAll('a[href]')]
    : []
}

/** Whether several links hold the address together. Enter parts a link, and in Quill each bold part is a link of its own. */
function isParted(target: string): boolean {
  const address = withoutScheme(target)
  const links = [...document.links].filter(link => link.getAttribute('href') === target)
  const parts = links.map(link => link.textContent).filter(text => !text.includes(address))
  return parts.join('').includes(address)
}

/** Browsers add the slash at the end. */
function withoutScheme(address: string): string {
  return address.replace(SCHEME, '').replace(/\/$/, '')
}
