import { type Editor, Node } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import { Network, Pencil } from 'lucide-react'
import { everyMinute, formatCommentTime } from '../../collab/anchors/formatCommentTime.ts'
import { nodeTypePlainLabel } from '../../editing/blockTypes.ts'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { isQuickMode, showsInlineCardActions } from '../../shell/config/modes.ts'
import { translate } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { part } from '../../ui/part.ts'
import { bindTap } from '../../ui/touch/bindTap.ts'
import { appendMarkdownDescription } from '../caption/appendMarkdownDescription.ts'
import { offerCardActions, onCardToolbarAction } from '../cards/cardElement.ts'
import { type CardContext, cardView, drawMoreButton, hasMenuNow } from '../cards/cardView.ts'
import { dataAttributes } from '../cards/dataAttributes.ts'
import { drawCardShield } from '../cards/drawCardShield.ts'
import { defaultPreview } from './defaultPreview.ts'
import { countRows, countTopics, defaultMap, mapMarkdown, rootOf, topicItem } from './mapData.ts'
import { useMindMapEditor } from './mindMapEditing.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    mindMap: {
      /** Inserts a map, empty or with the given data, and a paragraph after it. */
      insertMindMap(options?: { data?: object }): ReturnType
    }
  }
}

const ROW_HEIGHT = 40
const LEAST_HEIGHT = 140
const MOST_HEIGHT = 400

/** A tree of topics, shown as a picture and edited in a window of its own. */
export const MindMap = Node.create({
  name: 'mindMap',
  group: 'block',
  atom: true,
  selectable: true,
  draggable: true,

  addAttributes: () => ({
    data: {
      default: defaultMap(),
      parseHTML: element => readJson(element.getAttribute('data-mindmap-data') ?? '{}'),
      renderHTML: ({ data }) => ({ 'data-mindmap-data': JSON.stringify(data) }),
    },
    ...dataAttributes({
      preview: ['data-mindmap-preview', ''],
      nodeCount: ['data-mindmap-node-count', 1, text => Number(text) || 1],
      lastEditTime: ['data-mindmap-last-edit', 0, text => Number(text) || 0],
      desc: ['data-desc'],
    }),
  }),

  parseHTML: () => [{ tag: 'div[data-type="mindMap"]' }],
  renderHTML({ node, HTMLAttributes }) {
    const root = rootOf(node.attrs.data)
    // Other programs paste its topics.
    const topics = root ? [['ul', topicItem(root)]] : []
    return ['div', { 'data-type': 'mindMap', ...HTMLAttributes }, ...topics] as never
  },
  renderMarkdown({ attrs = {} }) {
    const root = rootOf(attrs.data)
    return root ? appendMarkdownDescription(`<!-- mindmap -->\n${mapMarkdown(root)}`, attrs.desc) : ''
  },
  renderText: () => nodeTypePlainLabel('mindMap'),

  addCommands: () => ({
    insertMindMap:
      ({ data } = {}) =>
      props => {
        const map = data ?? defaultMap()
        const preview = data ? '' : defaultPreview(rootOf(map)?.topic ?? '')
        const attrs = { data: map, preview, lastEditTime: Date.now() }
        return insertBehindSelection([{ type: 'mindMap', attrs }, { type: 'paragraph' }])(props)
      },
  }),

  addNodeView: () =>
    cardView({
      className: 'mind-map',
      hasToolbar: true,
      hasCaption: true,
      menu: { isEnabled: hasMenuNow },
      start: startMindMap,
      conditions: context => [isQuickMode(), canEdit(context.editor), canOpen(), hasMenuNow(context)].join(),
      draw: drawMindMap,
    }),
})

function readJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

/** Old apps can't show the editor of maps. */
const canOpen = () => !isQuickMode() && (!Platform.isApp() || Boolean(getHostProps()?.appVersion))
const canEdit = (editor: Editor) => editor.isEditable && canOpen()

function openMindMap({ editor, node, getPos }: CardContext) {
  const position = getPos()
  if (!canOpen() || position === undefined) return
  const { tr, doc } = editor.state
  if (editor.isEditable) editor.view.dispatch(tr.setSelection(NodeSelection.create(doc, position)))
  const { id, data } = node().attrs
  useMindMapEditor.setState({ map: { editor, id, data, isReadOnly: !editor.isEditable } })
}

function startMindMap(context: CardContext) {
  const { editor, card, node } = context
  const ends = [
    onCardToolbarAction(card, action => {
      if (action === 'edit' && canEdit(editor)) openMindMap(context)
    }),
    everyMinute(() => {
      card.querySelector('footer span')!.textContent = describeMindMap(node().attrs)
    }),
  ]
  return () => {
    for (const end of ends) end()
  }
}

/** What a map is, its size, and when it was last edited. */
function describeMindMap(attributes: Record<string, unknown>): string {
  const root = rootOf(attributes.data)
  const time = Number(attributes.lastEditTime)
  const facts = [
    translate('memo.mindmap.label'),
    translate('memo.mindmap.node.count', { count: root ? countTopics(root) : Number(attributes.nodeCount) }),
    time > 0 && formatCommentTime(time),
  ]
  return facts.filter(Boolean).join(' · ')
}

function drawMindMap(attributes: Record<string, unknown>, context: CardContext) {
  const { editor, card } = context
  offerCardActions(card, { edit: canEdit(editor) })
  const root = rootOf(attributes.data)
  const picture = part('div', 'mind-map-preview', [drawPreview(String(attributes.preview ?? ''))])
  const height = Math.max(LEAST_HEIGHT, root ? ROW_HEIGHT * (countRows(root) + 1) : 0)
  if (height < MOST_HEIGHT) picture.style.height = `${height}px`
  const body = part(
    'div',
    'mind-map-card',
    [
      drawMoreButton(context),
      picture,
      part('footer', '', [
        iconElement(Network, 14),
        part('span', '', [describeMindMap(attributes)]),
        canEdit(editor) && showsInlineCardActions() && drawEditButton(context),
      ]),
    ],
    { contenteditable: 'false', 'data-block-card': '', 'data-drag-preview': '' },
  )
  // Elsewhere a click selects the block.
  const opens = () => canOpen() && (Platform.isApp() || !editor.isEditable)
  bindTap(editor.isEditable ? body : picture, () => openMindMap(context), { isAllowed: opens })
  picture.classList.toggle('is-clickable', opens())
  return isQuickMode() ? [body, drawCardShield()] : [body]
}

function drawPreview(svg: string) {
  if (!svg) return iconElement(Network, 32)
  // Half of a surrogate pair can't be encoded.
  const src = `data:image/svg+xml,${encodeURIComponent(new TextDecoder().decode(new TextEncoder().encode(svg)))}`
  return part('img', '', [], { src, alt: '思维导图预览', draggable: 'false' })
}

function drawEditButton(context: CardContext) {
  const attributes = { type: 'button', 'data-export-exclude': '' }
  const button = part('button', '', [iconElement(Pencil, 14), translate('common.edit.label')], attributes)
  bindTap(button, () => openMindMap(context))
  return button
}
