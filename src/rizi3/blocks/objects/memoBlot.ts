import { NotebookText } from 'lucide-react'
import { inBrackets } from '../../editing/content/markdownLink.ts'
import { isCrossOrgDocument } from '../../shell/config/modes.ts'
import { translate } from '../../shell/i18n.ts'
import { part } from '../../ui/part.ts'
import { dataAttributes, OBJECT_TYPE } from '../cards/dataAttributes.ts'
import { drawContent, insertCard, objectCard } from './objectCard.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    memoBlot: { insertMemoBlot(attributes?: unknown): ReturnType }
  }
}

const isPicture = (address: string) => /^(https?:|blob:|data:image\/|\/)/i.test(address)

/** Another memo with what it held when it was put here. */
export const MemoBlot = objectCard({
  name: 'memoBlot',
  className: 'memo-blot-wrap',
  attributes: dataAttributes({
    title: ['data-memo-blot-title', ''],
    content: ['data-memo-blot-content', ''],
    img: ['data-memo-blot-img', ''],
    stateBase64: ['data-memo-blot-state-base64', ''],
    type: ['data-memo-blot-type', null, text => Number(text) || null, OBJECT_TYPE],
  }),
  htmlText: ({ title, content }) => title || content || 'Memo',
  markdown: ({ title }) => `[memo: ${inBrackets(title ?? 'Memo')}]()`,
  preview: ({ type, title, stateBase64 }) => ({ type, title, memoContentVo: { stateBase64 } }),
  Icon: NotebookText,
  label: () => translate('common.memo.label'),
  body: ({ content, img }) => [
    ...drawContent({ content }),
    ...(img && isPicture(img)
      ? [part('img', 'common-blot-image', [], { src: img, alt: '', loading: 'lazy' })]
      : []),
  ],
  commands: () => ({ insertMemoBlot: insertCard('memoBlot', () => !isCrossOrgDocument()) }),
})
