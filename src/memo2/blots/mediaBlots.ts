import type { MediaValue } from '../media/nativeFiles.ts'
import { text } from '../texts.ts'
import { createMemoSectionBlot } from './sectionBlot.ts'

/** What a picture shows of its value. Its height follows from its width. */
const PICTURE_ATTRIBUTES = [
  'id',
  'src',
  'data-src',
  'class',
  'taskgroupid',
  'data-id',
  'data-name',
  'data-width',
  'data-height',
  'data-type',
  'data-localid',
  'data-filesize',
  'data-tasktype',
  'data-filetype',
  'data-upload-file-type',
  'data-expiretime',
  'data-msgid',
  'data-receiveid',
  'data-receiverid',
  'data-senderid',
  'width',
]

const PIECE_ATTRIBUTES = PICTURE_ATTRIBUTES.filter(name => !['class', 'width'].includes(name))

/** A picture on a line of its own, which can be previewed and resized. */
export class MemoPicture extends createMemoSectionBlot('customImage', {
  containerClass: 'custom-image-container',
  childElements: [{ tag: 'img', attributes: PICTURE_ATTRIBUTES }],
}) {
  static override create(value: MediaValue): HTMLElement {
    const section = super.create(value)
    const picture = section.querySelector('img')!
    picture.classList.add('is-picture', 'preview-goal')
    const [width, height] = [Number(value.width), Number(value.height)]
    if (width) picture.style.width = `${width}px`
    // Keeps the text below in its place while the picture loads.
    if (width && height) picture.style.aspectRatio = `auto ${width} / ${height}`
    return section
  }
}

/** A video, shown by its thumbnail. */
export const MemoVideo = createMemoSectionBlot('customVideo', {
  attributes: PIECE_ATTRIBUTES,
  containerClass: 'is-video',
  childElements: [{ tag: 'img', attributes: ['src'] }],
})

/** A clip with a button to play it and its duration. */
export class MemoAudio extends createMemoSectionBlot('customAudio', {
  attributes: [...PIECE_ATTRIBUTES, 'data-duration'],
  containerClass: 'is-audio',
  childElements: [
    { tag: 'button', key: 'audio-btn' },
    { tag: 'span', key: 'time', innerHTML: '00:00' },
  ],
}) {
  static override create(value: MediaValue): HTMLElement {
    const section = super.create(value)
    section.querySelector('button')!.ariaLabel = text('play')
    return section
  }
}

export const MemoFile = createMemoSectionBlot('customFile', {
  attributes: PIECE_ATTRIBUTES,
  containerClass: 'is-file',
  childElements: [
    { tag: 'div', key: 'file-img', attributes: ['class'] },
    {
      tag: 'div',
      key: 'file-block',
      attributes: ['class'],
      innerHTML: '<div class="file-name"></div><div class="file-info"></div>',
    },
    { tag: 'div', key: 'file-download-btn', attributes: ['class'] },
  ],
})
