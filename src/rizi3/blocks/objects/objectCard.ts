import { type Attributes, type CommandProps, mergeAttributes, Node, type NodeConfig } from '@tiptap/core'
import type { Node as ProseMirrorNode } from '@tiptap/pm/model'
import type { LucideIcon } from 'lucide-react'
import { isRecord } from '../../../common/isRecord.ts'
import { nodeTypePlainLabel } from '../../editing/blockTypes.ts'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { part } from '../../ui/part.ts'
import { bindTap } from '../../ui/touch/bindTap.ts'
import { cardView } from '../cards/cardView.ts'
import type { CardPreview } from '../files/requestMediaPreview.ts'

type Values = ProseMirrorNode['attrs']

interface ObjectCard {
  name: string
  className: string
  attributes: Attributes
  /** The only text of its HTML. */
  htmlText?(values: Values): string
  /** Elements that older apps wrote for it. */
  readsElements?: readonly string[]
  markdown?(values: Values): string
  /** The object as "editor.card.preview" names it. */
  preview?(values: Values): CardPreview
  /** What a tap does in place of a preview. */
  open?(values: Values): void
  /** Its kind, in the footer. */
  Icon: LucideIcon
  label(values: Values): string
  title?(values: Values): (globalThis.Node | string)[]
  /** What stands between the title and the footer, in place of the plain content. */
  body?(values: Values): (globalThis.Node | string)[]
  hasToolbar?: boolean
  /** A click selects the card, too. */
  isSelectedByClick?: boolean
  commands: NodeConfig['addCommands']
}

/** A card for an object of the app, such as a mail. A tap has the host show the object. */
export function objectCard(card: ObjectCard) {
  const { name, className, attributes, htmlText, readsElements = [], markdown } = card
  return Node.create({
    name,
    group: 'block',
    atom: true,
    selectable: true,
    addAttributes: () => attributes,
    parseHTML: () => [{ tag: `div[data-type="${name}"]` }, ...readsElements.map(tag => ({ tag }))],
    renderHTML: ({ node, HTMLAttributes }) => {
      const root = mergeAttributes({ 'data-type': name }, HTMLAttributes)
      return htmlText ? ['div', root, htmlText(node.attrs)] : ['div', root]
    },
    renderMarkdown: ({ attrs = {} }) => markdown?.(attrs) ?? '',
    renderText: () => nodeTypePlainLabel(name),
    addCommands: card.commands,
    addNodeView: () =>
      cardView({
        className: `common-blot-wrap ${className}`,
        hasToolbar: card.hasToolbar ?? true,
        start({ card: element, node }) {
          element.dataset.dragPreview = ''
          // A tap doesn't move the caret.
          if (!card.isSelectedByClick)
            element.addEventListener('mousedown', event => {
              event.preventDefault()
              event.stopPropagation()
            })
          bindTap(element, () => {
            const values = node().attrs
            if (card.open) card.open(values)
            else if (card.preview) hostBus.emit('editor.card.preview', card.preview(values))
          })
          return undefined
        },
        draw: values => drawObject(card, values),
      }),
  })
}

function drawObject({ Icon, label, title, body = drawContent }: ObjectCard, values: Values) {
  return [
    part('strong', 'common-blot-title', title?.(values) ?? [values.title]),
    ...body(values),
    part('span', 'common-blot-footer', [iconElement(Icon, 14), label(values)]),
  ]
}

export function drawContent({ content }: Values) {
  return content ? [part('p', 'common-blot-content', [content])] : []
}

/** Inserts one card with the given attributes; anything but a record counts as none. */
export const insertCard =
  (name: string, isAllowed = () => true): ((attributes?: unknown) => (props: CommandProps) => boolean) =>
  attributes =>
  props =>
    isAllowed() && insertBehindSelection({ type: name, attrs: isRecord(attributes) ? attributes : {} })(props)
