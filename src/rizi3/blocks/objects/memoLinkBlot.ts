import { Link, NotebookText } from 'lucide-react'
import { openLink } from '../../editing/links/openLink.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { isCrossOrgDocument } from '../../shell/config/modes.ts'
import { getContainer } from '../../shell/container.ts'
import { translate } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { dataAttributes } from '../cards/dataAttributes.ts'
import { memoLinkTailSelection } from './memoLinkTailSelection.ts'
import { drawContent, inBrackets, insertCard, objectCard } from './objectCard.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    memoLinkBlot: { insertMemoLink(attributes?: unknown): ReturnType }
  }
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.memoLink.open': { memoId: string }
  }
}

/** A link to another memo as a card. */
export const MemoLinkBlot = objectCard({
  name: 'memoLinkBlot',
  className: 'memo-link-blot-wrap',
  attributes: dataAttributes({
    memoId: ['data-memo-id', ''],
    title: ['data-title', ''],
    summary: ['data-summary', ''],
  }),
  htmlText: ({ title, memoId }) => title || memoId,
  markdown: ({ title, memoId }) => `[${inBrackets(title || memoId)}](memo://${encodeURIComponent(memoId)})`,
  open: ({ memoId }) => openMemo(memoId),
  Icon: NotebookText,
  label: () => translate('common.memo.label'),
  title: ({ title, memoId }) => [title || memoId, iconElement(Link, 14)],
  body: ({ summary }) => drawContent({ content: summary }),
  commands: () => ({ insertMemoLink: insertCard('memoLinkBlot', () => !isCrossOrgDocument()) }),
}).extend({
  addProseMirrorPlugins: () => [memoLinkTailSelection()],
})

function openMemo(memoId: string) {
  if (Platform.isApp()) return hostBus.emit('editor.memoLink.open', { memoId })
  const origin = resolveHostOrigin()
  if (origin) openLink(`${origin}/memo/${encodeURIComponent(memoId)}`)
  else console.warn('[MemoLinkBlot] 无法解析宿主 origin，跳过跳转', { memoId })
}

/** The address under which memos open on the web. */
export function resolveHostOrigin(): string | null {
  const candidates = [
    () => getContainer()?.props?.mainHostPath,
    () => getContainer()?.rawWindow?.location.origin,
    () => window.location.origin,
  ]
  for (const candidate of candidates) {
    try {
      const origin = candidate()
      if (typeof origin === 'string' && origin.includes('//')) return origin.replace(/\/+$/, '')
    } catch {
      // A window of another origin tells nothing.
    }
  }
  return null
}
