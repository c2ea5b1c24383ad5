import { mergeAttributes, Node } from '@tiptap/core'
import type { Node as ProseMirrorNode } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { randomId } from '../../../common/randomId.ts'
import { chipClicks, insertChip } from '../../editing/chips.ts'
import { formatDateLabel } from '../../editing/content/formatDateLabel.ts'
import { uniqueInlineIds } from '../../editing/uniqueInlineIds.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { i18n } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { openPicker } from './datePickerStore.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    date: {
      /** Puts a date in place of the selection. */
      insertDate: (date: { id?: string; timestamp?: string }) => ReturnType
      updateDateById: (date: { id: string; timestamp: string }) => ReturnType
      /** Changes the date with this id, or inserts one. */
      upsertDate: (date: { id: string; timestamp: string }) => ReturnType
    }
  }
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.date.click': { id?: string; timestamp: string }
  }
}

const attribute = (name: string) => ({
  default: '',
  parseHTML: (element: HTMLElement) => element.getAttribute(name) ?? '',
  renderHTML: () => ({}),
})

const labelOf = ({ attrs }: Pick<ProseMirrorNode, 'attrs'>) => formatDateLabel(attrs.timestamp)

/** A date in the text. A click opens the calendar, or in the native app the host's own. */
export const DateChip = Node.create({
  name: 'date',
  group: 'inline',
  inline: true,
  atom: true,
  selectable: true,

  addOptions: () => ({ HTMLAttributes: {} }),
  addAttributes: () => ({ id: attribute('data-date-id'), timestamp: attribute('data-timestamp') }),
  parseHTML: () => [{ tag: 'span[data-type="date"]' }],
  renderHTML({ node }) {
    const { id, timestamp } = node.attrs
    const own = { 'data-type': 'date', 'data-date-id': id, 'data-timestamp': timestamp, class: 'date-chip' }
    return ['span', mergeAttributes(this.options.HTMLAttributes, own), labelOf(node)]
  },
  renderText: ({ node }) => labelOf(node),
  renderMarkdown: node => formatDateLabel(String(node.attrs?.timestamp ?? '')),

  addCommands() {
    return {
      insertDate:
        ({ id = randomId().replaceAll('-', ''), timestamp = '' }) =>
        ({ tr }) =>
          insertChip(tr, this.type.create({ id, timestamp })),
      updateDateById:
        ({ id, timestamp }) =>
        ({ tr, dispatch }) => {
          const position = findDate(tr.doc, id)
          if (dispatch && position !== undefined) tr.setNodeAttribute(position, 'timestamp', timestamp)
          return position !== undefined
        },
      upsertDate:
        date =>
        ({ commands }) =>
          commands.updateDateById(date) || commands.insertDate(date),
    }
  },

  addProseMirrorPlugins() {
    const { editor, type } = this
    return [
      uniqueInlineIds(type),
      chipClicks(type, ({ attrs: { id, timestamp } }, chip) => {
        if (!editor.isEditable) return
        hostBus.emit('editor.date.click', { id, timestamp })
        if (Platform.isApp()) return
        openPicker({
          anchorRect: chip.getBoundingClientRect(),
          trigger: chip,
          initialTimestamp: timestamp,
          onPick: picked => void editor.commands.updateDateById({ id, timestamp: picked }),
        })
      }),
      new Plugin({
        view(view) {
          const relabel = () => {
            for (const chip of view.dom.querySelectorAll<HTMLElement>('.date-chip'))
              chip.textContent = formatDateLabel(chip.dataset.timestamp ?? '')
          }
          return { destroy: i18n.onChange(relabel) }
        },
      }),
    ]
  },
})

function findDate(doc: ProseMirrorNode, id: string): number | undefined {
  let found: number | undefined
  doc.descendants((node, position) => {
    if (node.type.name === 'date' && node.attrs.id === id) found ??= position
    return found === undefined
  })
  return found
}
