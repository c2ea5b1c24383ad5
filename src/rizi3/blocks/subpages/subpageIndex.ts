import { Node } from '@tiptap/core'
import { RotateCw, Settings2 } from 'lucide-react'
import { nodeTypePlainLabel } from '../../editing/blockTypes.ts'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { followEditable } from '../../editing/focus/followEditable.ts'
import { openMemo } from '../../editing/links/openMemo.ts'
import { translate } from '../../shell/i18n.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { part } from '../../ui/part.ts'
import { cardView } from '../cards/cardView.ts'
import {
  getSubpageIndexController,
  isSubpageIndexEnabled,
  isValidSubpageDepth,
} from './subpageIndexController.ts'
import { renderSubpageIndexList, subpageIndexParts } from './subpageIndexList.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    subpageIndex: {
      insertSubpageIndex(options?: { maxDepth?: number | null }): ReturnType
    }
  }
}

/** Lists the memos below the open one, as the server knows them. */
export const SubpageIndex = Node.create<{ preview: boolean }, { end?: () => void }>({
  name: 'subpageIndex',
  group: 'block',
  atom: true,
  selectable: true,
  draggable: true,

  addOptions: () => ({ preview: false }),
  addStorage: () => ({}),

  addAttributes: () => ({
    id: {
      default: null,
      parseHTML: element => element.getAttribute('data-id') ?? element.getAttribute('id'),
      renderHTML: ({ id }) => (id ? { 'data-id': id } : {}),
    },
    maxDepth: {
      default: null,
      validate: 'number|null',
      parseHTML(element) {
        const text = element.getAttribute('data-max-depth') ?? element.getAttribute('maxdepth')
        return text && isValidSubpageDepth(Number(text)) ? Number(text) : null
      },
      renderHTML: ({ maxDepth }) => (maxDepth === null ? {} : { 'data-max-depth': String(maxDepth) }),
    },
  }),

  parseHTML: () => [{ tag: 'div[data-type="subpageIndex"]' }, { tag: 'subpageindex' }],
  renderHTML({ node, HTMLAttributes }) {
    const controller = this.editor && getSubpageIndexController(this.editor)
    const snapshot = controller?.store.getSnapshot() ?? { items: [], isTruncated: false, status: 'idle' }
    return renderSubpageIndexList(
      HTMLAttributes,
      node.attrs.maxDepth,
      controller?.syncIdentity() ?? '',
      snapshot,
    )
  },
  renderMarkdown: () => '[Subpage index]',
  renderText: () => nodeTypePlainLabel('subpageIndex'),

  onCreate() {
    this.storage.end = getSubpageIndexController(this.editor).bind()
  },
  onDestroy() {
    this.storage.end?.()
  },

  addCommands() {
    return {
      insertSubpageIndex:
        ({ maxDepth = null } = {}) =>
        props =>
          isSubpageIndexEnabled(props.editor) &&
          isValidSubpageDepth(maxDepth) &&
          insertBehindSelection([{ type: this.name, attrs: { maxDepth } }, { type: 'paragraph' }])(props),
    }
  },

  addNodeView: () =>
    cardView({
      className: 'subpage-index',
      hasToolbar: true,
      menu: { allowControls: '.subpage-index-link' },
      start({ card, editor, redraw }) {
        const { store, syncIdentity } = getSubpageIndexController(editor)
        card.addEventListener('click', event => {
          const link = (event.target as Element).closest('a')
          if (!link) return
          event.preventDefault()
          event.stopPropagation()
          openMemo(decodeURIComponent(link.getAttribute('href')!.slice('memo://'.length)))
        })
        const ends = [store.subscribe(redraw), followEditable(editor, redraw)]
        // The editor is still being made.
        queueMicrotask(() => {
          if (!editor.isDestroyed && syncIdentity()) store.load()
        })
        return () => {
          for (const end of ends) end()
        }
      },
      draw({ id, maxDepth }, { editor }) {
        const { store, syncIdentity, openSettings } = getSubpageIndexController(editor)
        const snapshot = store.getSnapshot()
        const parts = subpageIndexParts(maxDepth, syncIdentity(), snapshot)
        const button = (icon: typeof Settings2, label: string, act: () => void) => {
          const element = part('button', 'subpage-index-button', [iconElement(icon, 14)], {
            type: 'button',
            title: label,
            'aria-label': label,
            'data-export-exclude': '',
          })
          element.onclick = act
          return element
        }
        if (snapshot.status === 'error')
          parts[0].append(button(RotateCw, translate('common.retry.label'), () => store.refresh()))
        if (isSubpageIndexEnabled(editor))
          parts[0].append(button(Settings2, translate('memo.subpage.index.settings'), () => openSettings(id)))
        return parts
      },
    }),
})
