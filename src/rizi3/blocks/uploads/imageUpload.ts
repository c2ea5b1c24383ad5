/*
 * Defines the block that marks a spot in a memo until files arrive there. The document holds only
 * its attributes; the running upload lives in a map in `placeholderUploads.ts`, under `nodeId`, so
 * the command and the node view reach the same one. Inserting the block opens the choice of files
 * at once, and drawing it makes sure that its upload is registered. Where `isPlaced` is set, a
 * plugin then puts the arrived files in its place.
 */
import { Node } from '@tiptap/core'
import { ReactNodeViewRenderer } from '@tiptap/react'
import { randomId } from '../../../common/randomId.ts'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { keepToBlock } from '../../editing/view/keepToBlock.ts'
import { bringBackPictures } from './bringBackPictures.ts'
import type { FileUploadOptions } from './fileUpload.ts'
import { MAX_UPLOAD_SIZE } from './maxUploadSize.ts'
import {
  chooseFiles,
  type PlaceholderAttributes,
  placeholderUpload,
  placeUploads,
} from './placeholderUploads.ts'
import { UploadPlaceholder } from './UploadPlaceholder.tsx'

interface ImageUploadOptions {
  upload: FileUploadOptions['upload']
  /** Whether what has arrived is written into the memo. */
  isPlaced: boolean
}

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    imageUpload: {
      /** Puts a placeholder at the selection, with a line below to write on, and lets the user choose files. */
      setImageUploadNode(attributes?: Partial<PlaceholderAttributes>): ReturnType
    }
  }
}

const data = (name: string, attribute: string, read: (text: string) => unknown = text => text) => ({
  default: null as unknown,
  parseHTML: (element: HTMLElement) => {
    const text = element.getAttribute(attribute)
    // A missing attribute does not reach `read`, since `Number(null)` is 0 and would give a limit
    // of 0. On undefined, Tiptap keeps the default, such as 1 for the limit.
    return text === null ? undefined : read(text)
  },
  // Leaves out null and undefined but keeps 0 and the empty text, so a `maxSize` of 0 is still
  // written.
  renderHTML: (attributes: Record<string, unknown>) =>
    attributes[name] == null ? {} : { [attribute]: attributes[name] },
})

/** Stands in a memo while files are chosen and uploaded. */
export const ImageUpload = Node.create<ImageUploadOptions>({
  name: 'imageUpload',
  group: 'block',
  atom: true,
  selectable: true,
  draggable: true,

  addOptions: () => ({
    upload: () => Promise.reject(new Error('Upload function is not defined')),
    isPlaced: false,
  }),

  addAttributes: () => ({
    accept: { ...data('accept', 'data-accept'), default: '' },
    limit: { ...data('limit', 'data-limit', Number), default: 1 },
    maxSize: { ...data('maxSize', 'data-max-size', Number), default: 0 },
    fileId: data('fileId', 'data-file-id'),
    nodeId: data('nodeId', 'data-node-id'),
    url: data('url', 'data-url'),
  }),

  parseHTML: () => [{ tag: 'div[data-type="image-upload"]' }],
  renderHTML: ({ HTMLAttributes }) => ['div', { 'data-type': 'image-upload', ...HTMLAttributes }],
  renderMarkdown: () => '',

  addCommands() {
    return {
      setImageUploadNode:
        (given = {}) =>
        props => {
          // The order counts: `maxSize` and `nodeId` come after the spread, so that a given 0 or
          // null is replaced too. Without an id, `placeholderUpload` would not keep the upload,
          // and the node view would get another one than the command.
          const attributes: PlaceholderAttributes = {
            accept: '',
            limit: 1,
            fileId: null,
            url: null,
            ...given,
            // Hosts write 0 for what they leave open.
            maxSize: given.maxSize || MAX_UPLOAD_SIZE,
            nodeId: given.nodeId || randomId(),
          }
          const blocks = [{ type: this.name, attrs: attributes }, { type: 'paragraph' }]
          const isInserted = insertBehindSelection(blocks)(props)
          // Tiptap passes no `dispatch` when it only asks whether the command can run, and that
          // must not open a file dialog.
          if (isInserted && props.dispatch)
            chooseFiles(props.editor, attributes, placeholderUpload(attributes, this.options.upload))
          return isInserted
        },
    }
  },

  addNodeView() {
    const draw = ReactNodeViewRenderer(UploadPlaceholder, { className: 'node-imageUpload' })
    return props => {
      // It hears of the host's uploads from here on, also when the view is gone.
      placeholderUpload(props.node.attrs as PlaceholderAttributes, this.options.upload)
      return keepToBlock(draw(props), props.node)
    }
  },

  addProseMirrorPlugins() {
    return this.options.isPlaced ? [placeUploads(this.editor), bringBackPictures()] : []
  },
})
