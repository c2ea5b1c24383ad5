import { type Editor, Node } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import { isRecord } from '../../../common/isRecord.ts'
import { nodeTypePlainLabel } from '../../editing/blockTypes.ts'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { inBrackets } from '../../editing/content/markdownLink.ts'
import { isQuickMode, usesNativeCardMenu } from '../../shell/config/modes.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { translate } from '../../shell/i18n.ts'
import { bindTap } from '../../ui/touch/bindTap.ts'
import { cardView } from '../cards/cardView.ts'
import { messageLinkElement } from './messageLinkElement.ts'
import { type MessageLinkValues, messageLinkLabel, normalizeMessageLinkAttrs } from './messageLinkValues.ts'
import { openMessageLink } from './openMessageLink.ts'

type DisplayMode = MessageLinkValues['displayMode']

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    messageLinkBlot: {
      insertMessageLink(attributes?: unknown): ReturnType
      /** For the selected card. */
      setMessageLinkDisplayMode(mode: DisplayMode): ReturnType
    }
  }
}

const HTML_NAMES: Readonly<Record<keyof MessageLinkValues, string>> = {
  href: 'data-href',
  linkId: 'data-link-id',
  displayMode: 'data-display-mode',
  status: 'data-status',
  msgCount: 'data-msg-count',
  source: 'data-source',
  preview: 'data-preview',
}
/** Its buttons, for the keyboard. A touch on them is one on the card. */
const PARTS = '[data-message-link-menu-trigger]'
const EMPTY = normalizeMessageLinkAttrs()
const NAMES = Object.keys(HTML_NAMES) as (keyof MessageLinkValues)[]

/** Chat messages that somebody copied a link to. */
export const MessageLinkBlot = Node.create<{ onOpen: typeof openMessageLink }>({
  name: 'messageLinkBlot',
  group: 'block',
  atom: true,
  selectable: true,

  addOptions: () => ({ onOpen: openMessageLink }),

  addAttributes: () =>
    Object.fromEntries(
      NAMES.map(name => [
        name,
        {
          default: EMPTY[name],
          rendered: false,
          parseHTML: (element: HTMLElement) =>
            normalizeMessageLinkAttrs({ [name]: element.getAttribute(HTML_NAMES[name]) })[name],
        },
      ]),
    ),

  parseHTML: () => [{ tag: 'messagelinkblot' }, { tag: 'div[data-type="messageLinkBlot"]' }],

  renderHTML({ node, HTMLAttributes }) {
    const values = normalizeMessageLinkAttrs(node.attrs)
    const root = document.createElement('div')
    root.className = `message-link-block message-link-serialized message-link-block--${values.displayMode}`
    root.dataset.type = this.name
    for (const name of NAMES) {
      const value = values[name]
      root.setAttribute(HTML_NAMES[name], typeof value === 'object' ? JSON.stringify(value) : String(value))
    }
    for (const [name, value] of Object.entries(HTMLAttributes)) root.setAttribute(name, String(value))
    root.append(messageLinkElement(values, false))
    return root
  },

  renderMarkdown({ attrs = {} }) {
    const values = normalizeMessageLinkAttrs(attrs)
    const href = values.href.replace(/[<>\r\n]/g, encodeURIComponent)
    return `[${inBrackets(messageLinkLabel(values, translate))}](<${href}>)`
  },
  renderText: () => nodeTypePlainLabel('messageLinkBlot'),

  addCommands() {
    return {
      insertMessageLink: attributes => props =>
        props.editor.isEditable &&
        insertBehindSelection({
          type: this.name,
          attrs: normalizeMessageLinkAttrs(isRecord(attributes) ? attributes : {}),
        })(props),
      setMessageLinkDisplayMode:
        mode =>
        ({ tr, editor, dispatch }) => {
          const { selection } = tr
          const isCard = selection instanceof NodeSelection && selection.node.type.name === this.name
          if (!editor.isEditable || !isCard || !['card', 'title'].includes(mode)) return false
          if (dispatch) tr.setNodeAttribute(selection.from, 'displayMode', mode)
          return true
        },
    }
  },

  addNodeView() {
    const { onOpen } = this.options
    return cardView({
      className: 'message-link-block',
      hasToolbar: true,
      menu: {
        // Readers may copy such a card.
        isEnabled: () => usesNativeCardMenu() && !isQuickMode() && !useEditorStore.getState().compatBlocked,
        allowControls: PARTS,
      },
      start({ card, node, editor, getPos }) {
        card.addEventListener('mousedown', event => {
          if (event.button !== 0) return
          event.preventDefault()
          const position = getPos()
          if (position !== undefined && editor.state.selection.from !== position)
            editor.commands.setNodeSelection(position)
        })
        const open = ({ target }: Event) => {
          const values = normalizeMessageLinkAttrs(node().attrs)
          const link = (target as Element).closest<HTMLElement>('[data-message-link-href]')
          const href = link?.dataset.messageLinkHref ?? values.href
          onOpen(href, href === values.href ? values.linkId : values.preview.linkId)
        }
        bindTap(card, open, { allowControls: PARTS })
        return undefined
      },
      draw(attributes, { card }) {
        const values = normalizeMessageLinkAttrs(attributes)
        card.classList.toggle('message-link-block--title', values.displayMode === 'title')
        card.classList.toggle('message-link-block--card', values.displayMode === 'card')
        return [messageLinkElement(values, true)]
      },
    })
  },
})

export function setMessageLinkDisplayModeAt(editor: Editor, position: number, mode: DisplayMode) {
  const { state, view } = editor
  if (state.doc.nodeAt(position)?.type.name !== 'messageLinkBlot') return
  view.dispatch(state.tr.setNodeAttribute(position, 'displayMode', mode))
}
