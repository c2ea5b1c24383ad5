import Embed from 'quill/blots/embed.js'
import { parsedJson } from '../conversion/attributeText.ts'

/** What each embed on the page stands for. Nothing that happens to its elements changes that. */
const values = new WeakMap<Node, unknown>()

export const VALUE_ATTRIBUTE = 'data-blot-value'

/**
 * Something in a memo that is not text. It sits in a line like a character, however it is shown: so it can stand
 * anywhere between other people's words.
 */
export class MemoEmbed extends Embed {
  static override create(value: unknown): HTMLElement {
    const node = super.create() as HTMLElement
    values.set(node, value)
    return node
  }

  /** The value as it was given; for copied HTML the one that it brings along. */
  static override value(node: HTMLElement): unknown {
    return values.has(node) ? values.get(node) : this.read(node)
  }

  static read(node: HTMLElement): unknown {
    const text = node.getAttribute(VALUE_ATTRIBUTE)
    if (text === null) return {}
    const value = parsedJson(text)
    if (value === undefined) console.error('Failed to parse stored blot value:', text)
    return value ?? {}
  }

  static remember(node: HTMLElement, value: unknown): void {
    // Older browsers leave "<" in attributes as it is, and a value may hold HTML.
    node.setAttribute(VALUE_ATTRIBUTE, JSON.stringify(value).replaceAll('<', '\\u003c'))
  }

  override value(): Record<string, unknown> {
    const { blotName, value } = this.statics as typeof MemoEmbed
    return { [blotName]: value.call(this.statics, this.domNode as HTMLElement) }
  }

  /** Carets stand in the guards: beside the element, an input method would write its first character twice. */
  override position(index: number): [Node, number] {
    return index > 0 ? [this.rightGuard, this.rightGuard.length] : [this.leftGuard, 0]
  }

  /** Quill restores a guard once for each change that an input method made to it, and all but the first would move the caret. */
  override restore(guard: Text) {
    return guard.data === '\ufeff' ? null : super.restore(guard)
  }

  /** Keyboards may delete parts of the elements. Without its content the embed is gone, else it stays whole. */
  override update(mutations: MutationRecord[], context: Record<string, unknown>): void {
    super.update(mutations, context)
    const { domNode, leftGuard, contentNode, rightGuard } = this
    this.letWordsOut()
    if (contentNode.parentNode !== domNode) this.remove()
    else if (leftGuard.parentNode !== domNode || rightGuard.parentNode !== domNode) {
      ;(domNode as HTMLElement).replaceChildren(leftGuard, contentNode, rightGuard)
    }
  }

  /** Browsers may move words of the line in here, where they would be seen but never saved. */
  private letWordsOut() {
    const own: Node[] = [this.leftGuard, this.contentNode, this.rightGuard]
    const strays = Array.from(this.domNode.childNodes).filter(node => !own.includes(node))
    const words = strays.map(node => node.textContent).join('')
    for (const text of strays.flatMap(textsIn)) this.scroll.find(text)?.remove()
    for (const node of strays) node.remove()
    if (words) this.parent.insertBefore(this.scroll.create('text', words), this.next)
  }

  /** For the clipboard. */
  html(): string {
    const copy = this.domNode.cloneNode(false) as HTMLElement
    copy.append(...Array.from(this.contentNode.childNodes, node => node.cloneNode(true)))
    MemoEmbed.remember(copy, Object.values(this.value())[0])
    return copy.outerHTML
  }
}

function textsIn(node: Node): Text[] {
  return node instanceof Text ? [node] : Array.from(node.childNodes).flatMap(textsIn)
}
