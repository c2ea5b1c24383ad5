/**
 * What the page changes on a piece only to show it: sizes, placeholders, icons, labels. The piece carries its own
 * values in an attribute, which stays with it when the browser copies it, and whoever reads the note gets them back.
 */
const MEMORY = 'data-as-given'

interface Memory {
  /** The names of the piece's own attributes, in its own order. */
  order: string[]
  /** By the name of an attribute, or "innerHTML": the piece's own value, and the one that the page shows instead. */
  values: Record<string, { own: string | null; shown: string | null }>
}

/** Changes the named attributes, or the `innerHTML`, of an element only for display. */
export function showOnly(element: Element, names: readonly string[], change: () => void) {
  const { order, values } = memoryOf(element) ?? { order: element.getAttributeNames(), values: {} }
  for (const name of names) {
    const present = presentValue(element, name)
    // The app may have given the piece a new value since.
    if (values[name]?.shown !== present) values[name] = { own: present, shown: present }
  }
  change()
  for (const name of names) values[name].shown = presentValue(element, name)
  element.setAttribute(MEMORY, JSON.stringify({ order, values }))
}

/** What an attribute held before the page showed something else in it. */
export function ownValue(element: Element, name: string): string | null | undefined {
  return memoryOf(element)?.values[name]?.own
}

/** Gives every element of an inert copy its own values back, wherever it still shows what the page put there. */
export function restoreOwn(copy: ParentNode) {
  for (const element of copy.querySelectorAll(`[${MEMORY}]`)) {
    const { order, values } = memoryOf(element)!
    element.removeAttribute(MEMORY)
    for (const [name, { own, shown }] of Object.entries(values)) {
      if (presentValue(element, name) !== shown) continue
      if (name === 'innerHTML') element.innerHTML = own!
      else if (own === null) element.removeAttribute(name)
      else element.setAttribute(name, own)
    }
    putInOrder(element, order)
  }
}

/** Drops memories that a note brings along: only this page's own may speak when the note is read. */
export function forgetForeign(note: ParentNode) {
  for (const element of note.querySelectorAll(`[${MEMORY}]`)) element.removeAttribute(MEMORY)
}

function memoryOf(element: Element): Memory | undefined {
  const text = element.getAttribute(MEMORY)
  return text === null ? undefined : JSON.parse(text)
}

function presentValue(element: Element, name: string): string | null {
  return name === 'innerHTML' ? element.innerHTML : element.getAttribute(name)
}

function putInOrder(element: Element, order: readonly string[]) {
  const attributes = order.flatMap(name => element.getAttributeNode(name) ?? [])
  for (const attribute of attributes) element.removeAttributeNode(attribute)
  const added = [...element.attributes]
  for (const attribute of added) element.removeAttributeNode(attribute)
  for (const attribute of [...attributes, ...added]) element.setAttributeNode(attribute)
}
