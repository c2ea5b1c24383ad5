import { Node } from '@tiptap/core'
import { Download } from 'lucide-react'
import { formatFileSize } from '../../../common/formatFileSize.ts'
import { nodeTypePlainLabel } from '../../editing/blockTypes.ts'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { inBrackets, markdownLink } from '../../editing/content/markdownLink.ts'
import { translate } from '../../shell/i18n.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { part } from '../../ui/part.ts'
import { bindTap } from '../../ui/touch/bindTap.ts'
import { cardView } from '../cards/cardView.ts'
import { dataAttributes, numberOr } from '../cards/dataAttributes.ts'
import { getFileIcon } from './getFileIcon.ts'
import { requestMediaPreview } from './requestMediaPreview.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    fileCard: {
      setFileCard(attributes: Record<string, unknown>): ReturnType
    }
  }
}

/** A file as a card. The host opens and saves it. */
export const FileCard = Node.create({
  name: 'fileCard',
  group: 'block',
  atom: true,
  selectable: true,
  draggable: true,

  addAttributes: () =>
    dataAttributes({
      url: ['data-url'],
      fileName: ['data-file-name'],
      fileSize: ['data-file-size', 0, numberOr(0)],
      fileId: ['data-file-id'],
    }),

  parseHTML: () => [{ tag: 'div[data-type="file-card"]' }],

  renderHTML({ node, HTMLAttributes }) {
    const { url, fileName, fileSize } = node.attrs
    const open = { class: 'richkit-file-card-node-preview-btn' }
    const link = { ...open, href: url, target: '_blank', rel: 'noreferrer' }
    const className = 'richkit-file-card-node'
    return [
      'div',
      { 'data-type': 'file-card', contenteditable: 'false', class: className, ...HTMLAttributes },
      [
        'div',
        { class: `${className}-content` },
        [
          'div',
          { class: `${className}-info` },
          ['div', { class: `${className}-name` }, fileName || 'Unknown file'],
          ['div', { class: `${className}-size` }, formatFileSize(fileSize)],
        ],
        isSafeUrl(url) ? ['a', link, '打开'] : ['span', open, '打开'],
      ],
    ]
  },

  renderMarkdown: ({ attrs = {} }) => fileMarkdown('📎', attrs),
  renderText: () => nodeTypePlainLabel('fileCard'),

  addCommands() {
    return {
      setFileCard: attributes => props =>
        insertBehindSelection({ type: this.name, attrs: attributes })(props),
    }
  },

  addNodeView: () =>
    cardView({
      className: 'richkit-file-card-node',
      hasToolbar: true,
      start({ card, node }) {
        card.dataset.dragPreview = ''
        bindTap(card, () => requestFile(node().attrs, 'preview'))
        return undefined
      },
      draw: ({ fileName, fileSize }, { node }) => {
        const name = fileName || translate('memo.file.unnamed')
        const ending = String(fileName ?? '')
          .slice(String(fileName ?? '').lastIndexOf('.') + 1)
          .trim()
        const size = formatFileSize(fileSize)
        const { Icon, color } = getFileIcon('file', fileName ?? '')
        const label = translate('common.download.label')
        const download = part('button', 'richkit-file-card-node-actions', [iconElement(Download)], {
          type: 'button',
          title: label,
          'aria-label': label,
          'data-native-menu-ignore': '',
          'data-export-exclude': '',
        })
        bindTap(download, () => requestFile(node().attrs, 'download'))
        return [
          part('span', 'file-icon', [iconElement(Icon)], { 'data-file-color': color }),
          part('span', 'richkit-file-card-node-info', [
            part('strong', 'richkit-file-card-node-name', [name], { title: name }),
            part('small', 'richkit-file-card-node-size', [
              ending ? `${size} · ${ending.toUpperCase()}` : size,
            ]),
          ]),
          download,
        ]
      },
    }),
})

function requestFile(attributes: Record<string, unknown>, action: 'preview' | 'download') {
  console.log('[FileCardNode] 预览文件', attributes)
  const { url, fileName, fileId } = attributes as Record<string, string | null>
  if (!url) return
  const common = { fileType: 'file', expireTime: 0, type: 5 } as const
  requestMediaPreview({ action, url, fileName: fileName || 'unknown', fileId: fileId ?? '', ...common })
}

/** Whether an address only leads to a file, and runs nothing. */
export function isSafeUrl(address: unknown): address is string {
  return typeof address === 'string' && /^(https?|blob):/i.test(address.trim())
}

/** A file in Markdown, with a sign for its kind. */
export function fileMarkdown(sign: string, { fileName, url }: Record<string, string | null>): string {
  return markdownLink(`${sign} ${inBrackets(fileName ?? 'file')}`, url)
}
