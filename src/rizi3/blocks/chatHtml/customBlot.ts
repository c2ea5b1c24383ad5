import { Node } from '@tiptap/core'
import { nodeTypePlainLabel } from '../../editing/blockTypes.ts'
import { openLink } from '../../editing/links/openLink.ts'
import { cardView } from '../cards/cardView.ts'
import { dataAttributes } from '../cards/dataAttributes.ts'
import {
  handleAudioCardClick,
  handleFileCardClick,
  handleOutputCardClick,
  handleVideoCardClick,
} from './chatClicks.ts'
import { chatHtmlContent } from './chatHtmlContent.ts'
import { classifyCustomBlotHtml } from './classifyCustomBlotHtml.ts'

const CLICKS = [handleFileCardClick, handleOutputCardClick, handleVideoCardClick, handleAudioCardClick]

/** A chat message that an older app put into the memo as HTML. The stored text stays as it is. */
export const CustomBlot = Node.create({
  name: 'customBlot',
  group: 'block',
  atom: true,
  selectable: true,

  addAttributes: () => dataAttributes({ html: ['data-html', ''] }),
  parseHTML: () => [{ tag: 'div[data-type="customBlot"]' }],
  // Other programs paste its text.
  renderHTML: ({ node, HTMLAttributes }) => [
    'div',
    { 'data-type': 'customBlot', ...HTMLAttributes },
    textOf(node.attrs.html),
  ],
  renderMarkdown: ({ attrs = {} }) => textOf(attrs.html),
  renderText: ({ node }) => nodeTypePlainLabel(classifyCustomBlotHtml(node.attrs)) || textOf(node.attrs.html),

  addNodeView: () =>
    cardView({
      className: 'custom-blot-wrap',
      start({ card }) {
        card.addEventListener('click', event => {
          const link = (event.target as Element).closest('a[href]')
          if (link) openLink(link.getAttribute('href')!)
          else if (!CLICKS.some(handle => handle(event))) return
          event.preventDefault()
          event.stopPropagation()
        })
        return undefined
      },
      draw: ({ html }) => chatHtmlContent(html ?? '') as HTMLElement[],
    }),
})

function textOf(html: unknown): string {
  if (typeof html !== 'string') return ''
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  return (body.textContent ?? '').replace(/\s+/g, ' ').trim()
}
