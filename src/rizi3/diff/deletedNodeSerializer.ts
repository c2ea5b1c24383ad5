import { DOMSerializer, type Node, type Schema } from '@tiptap/pm/model'
import { leafText } from '../editing/content/leafText.ts'

export interface SerializerOptions {
  classPrefix?: string
  /** Fades pictures, tables and cards. */
  reduceOpacity?: boolean
}

const FADED_TYPES: readonly string[] = ['katex', 'image', 'table', 'video', 'fileCard']
const FADED = 'opacity: 0.6; filter: grayscale(50%)'
/** What is to be seen without a word in it. */
const PICTURES = 'img, video, audio, svg, hr, table, input'

/** Draws deleted nodes in their HTML form. */
export class DeletedNodeSerializer {
  private readonly serializer: DOMSerializer
  private readonly options: Required<SerializerOptions>

  constructor(schema: Schema, { classPrefix = 'pm-diff', reduceOpacity = true }: SerializerOptions = {}) {
    this.serializer = DOMSerializer.fromSchema(schema)
    this.options = { classPrefix, reduceOpacity }
  }

  createDeletedWidget(nodes: readonly Node[]): HTMLElement {
    const widget = document.createElement('span')
    widget.className = `${this.options.classPrefix}-deleted-widget`
    widget.dataset.deleted = 'true'
    widget.title = 'Deleted content'
    widget.append(this.serializeNodes(nodes))
    // What is gone leads nowhere: the editor would let the browser follow the link.
    for (const link of widget.querySelectorAll('a')) link.removeAttribute('href')
    return widget
  }

  serializeNodes(nodes: readonly Node[]): DocumentFragment {
    const fragment = document.createDocumentFragment()
    fragment.append(...nodes.map(node => this.serializeNode(node)))
    return fragment
  }

  serializeNode(node: Node): HTMLElement {
    const { classPrefix } = this.options
    const element = node.isText ? span(node.text!) : this.elementOf(node)
    const kind = node.isText ? 'text' : node.isBlock ? 'block' : 'inline'
    element.classList.add(`${classPrefix}-deleted-node`, `${classPrefix}-deleted-${kind}`)
    element.dataset.nodeType = node.type.name
    element.dataset.deleted = 'true'
    if (node.isAtom && !node.isText) {
      element.classList.add(`${classPrefix}-deleted-atomic`)
      element.dataset.atomic = 'true'
    }
    this.applyDeletedStyles(element, node)
    return element
  }

  applyDeletedStyles(element: HTMLElement, node: Node) {
    const isFaded = FADED_TYPES.includes(node.type.name) || (node.isAtom && !node.isText)
    if (this.options.reduceOpacity && isFaded) element.style.cssText += FADED
  }

  private elementOf(node: Node): HTMLElement {
    const html = this.serializer.serializeNode(node)
    const element = html instanceof HTMLElement ? html : span(html)
    const isSeen = element.textContent?.trim() || element.matches(PICTURES) || element.querySelector(PICTURES)
    // Nobody loads the subpages of an older version, so their list would be called empty.
    if (node.type.name === 'subpageIndex' || (node.isAtom && !isSeen))
      element.textContent = [leafText(node), node.attrs.title].filter(Boolean).join(' ')
    return element
  }
}

function span(content: globalThis.Node | string): HTMLElement {
  const element = document.createElement('span')
  element.append(content)
  return element
}
