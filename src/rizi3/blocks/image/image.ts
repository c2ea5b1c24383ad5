import { Image as TiptapImage } from '@tiptap/extension-image'
import { nodeTypePlainLabel } from '../../editing/blockTypes.ts'
import { inBrackets, markdownAddress } from '../../editing/content/markdownLink.ts'
import { appendMarkdownDescription } from '../caption/appendMarkdownDescription.ts'
import { drawImage } from './imageView.ts'
import { reuploadImages } from './reuploadImages.ts'

interface MemoImageOptions {
  /** Whether edges can be dragged. */
  resizable: boolean
  /** Whether pictures from elsewhere in the web are brought to the host's storage. */
  reuploads: boolean
}

const optionalNumber = (text: string | null) => {
  const number = Number.parseInt(text ?? '', 10)
  return Number.isFinite(number) ? number : null
}

/** The picture block of a memo. */
export const MemoImage = TiptapImage.extend<MemoImageOptions>({
  selectable: true,

  addOptions: () => ({ resizable: false, reuploads: false }),

  inline: () => false,
  group: () => 'block',

  addAttributes: () => ({
    src: { default: null },
    alt: { default: null },
    title: { default: null },
    width: {
      default: null,
      validate: 'number|null',
      parseHTML: element =>
        optionalNumber(element.getAttribute('data-width')) ?? optionalNumber(element.style.width),
      renderHTML: ({ width }) => (width ? { 'data-width': width, style: `width: ${width}px;` } : {}),
    },
    align: {
      default: 'center',
      parseHTML: element => element.getAttribute('data-align') ?? 'center',
      renderHTML: ({ align }) => (align && align !== 'center' ? { 'data-align': align } : {}),
    },
    desc: {
      default: null,
      parseHTML: element => element.getAttribute('data-desc') || null,
      renderHTML: ({ desc }) => (desc ? { 'data-desc': desc } : {}),
    },
    reuploadStatus: {
      default: null,
      parseHTML: element => element.getAttribute('data-reupload-status'),
      renderHTML: ({ reuploadStatus }) => (reuploadStatus ? { 'data-reupload-status': reuploadStatus } : {}),
    },
    fileId: {
      default: null,
      parseHTML: element => element.getAttribute('data-file-id'),
      renderHTML: ({ fileId }) => (fileId ? { 'data-file-id': fileId } : {}),
    },
  }),

  // A copied caption stands in its block's attribute, too.
  parseHTML: () => [{ tag: 'img[src]' }, { tag: '[data-desc] + figcaption', ignore: true }],

  renderHTML: ({ HTMLAttributes }) => ['img', HTMLAttributes],

  renderText: () => nodeTypePlainLabel('image'),

  renderMarkdown({ attrs = {} }) {
    const { src, alt, title, desc } = attrs
    const name = title ? ` "${String(title).replace(/["\\]/g, '\\$&')}"` : ''
    return appendMarkdownDescription(`![${inBrackets(alt)}](${markdownAddress(src ?? '')}${name})`, desc)
  },

  addNodeView() {
    const { resizable } = this.options
    return props => drawImage(props, { resizable })
  },

  addProseMirrorPlugins() {
    return this.options.reuploads ? reuploadImages(this.editor) : []
  },
})
