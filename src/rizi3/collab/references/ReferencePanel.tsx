import { ChevronRight, Link2, type LucideIcon, NotebookText } from 'lucide-react'
import { useEffect, useId, useRef, useState } from 'react'
import { memoAddress } from '../../editing/links/openMemo.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import styles from './ReferencePanel.css?inline'
import type { IncomingReference, ReferenceList } from './useReferenceList.ts'

addStyles(styles)

/** How many memos a tab shows before its button for more. */
const ROW_LIMIT = 5

const TABS = ['incoming', 'outgoing'] as const
type Tab = (typeof TABS)[number]

const TEXTS = {
  incoming: { label: 'memo.reference.backlinks.label', empty: 'memo.reference.backlinks.empty' },
  outgoing: { label: 'memo.reference.outgoing.label', empty: 'memo.reference.outgoing.empty' },
} as const

interface ReferencePanelProps {
  data: ReferenceList
  /** On the web, memos open in a new window; anywhere else the host opens them. */
  layout?: string
  onHeightChange?(): void
}

/** The memos that link to a memo and those that it links to, a tab for each. Nothing without any. */
export function ReferencePanel({ data, layout = 'web', onHeightChange }: ReferencePanelProps) {
  const translate = useTranslate()
  const id = useId()
  const panel = useRef<HTMLElement>(null)
  const [chosen, setChosen] = useState<Tab | null>(null)
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set())
  const [whole, setWhole] = useState<ReadonlySet<Tab>>(new Set())
  const tab = chosen ?? (data.incomingTotal > 0 ? 'incoming' : 'outgoing')

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them can change the height
  useEffect(() => onHeightChange?.(), [data, tab, expanded, whole, layout])
  useEffect(() => {
    if (!panel.current || !onHeightChange) return
    const observer = new ResizeObserver(onHeightChange)
    observer.observe(panel.current)
    return () => observer.disconnect()
  }, [onHeightChange])

  if (!data.incomingTotal && !data.outgoingTotal) return null
  const totals = { incoming: data.incomingTotal, outgoing: data.outgoingTotal }
  const all = data[tab]
  const rows = whole.has(tab) ? all : all.slice(0, ROW_LIMIT)
  const toggle = (memoId: string) =>
    setExpanded(before => (before.has(memoId) ? without(before, memoId) : new Set([...before, memoId])))
  return (
    <section
      ref={panel}
      className="memo-references"
      data-document-references=""
      data-reference-layout={layout}
      data-export-exclude=""
    >
      <div role="tablist" className="memo-reference-tabs">
        {TABS.map(each => (
          <button
            key={each}
            id={`${id}-${each}`}
            type="button"
            role="tab"
            aria-selected={each === tab}
            aria-controls={`${id}-panel`}
            onClick={() => setChosen(each)}
          >
            {`${translate(TEXTS[each].label)} (${totals[each]})`}
          </button>
        ))}
      </div>
      <div role="tabpanel" id={`${id}-panel`} aria-labelledby={`${id}-${tab}`}>
        {all.length === 0 && <p className="memo-reference-empty">{translate(TEXTS[tab].empty)}</p>}
        <ul>
          {rows.map(row => (
            <li key={row.memoId}>
              {tab === 'incoming' ? (
                <IncomingRow
                  reference={row as IncomingReference}
                  layout={layout}
                  listId={`${id}-${row.memoId}`}
                  isExpanded={expanded.has(row.memoId)}
                  onToggle={() => toggle(row.memoId)}
                />
              ) : (
                <div className="memo-reference-row">
                  <MemoLink icon={NotebookText} memoId={row.memoId} title={row.title} layout={layout} />
                </div>
              )}
            </li>
          ))}
        </ul>
        {rows.length < all.length && (
          <Button data-size="small" data-style="ghost" onClick={() => setWhole(new Set([...whole, tab]))}>
            {translate('memo.reference.more.label', { count: all.length - rows.length })}
          </Button>
        )}
      </div>
    </section>
  )
}

interface IncomingRowProps {
  reference: IncomingReference
  layout: string
  listId: string
  isExpanded: boolean
  onToggle(): void
}

function IncomingRow({ reference, layout, listId, isExpanded, onToggle }: IncomingRowProps) {
  const translate = useTranslate()
  const { memoId, positionCount, positions } = reference
  const title = reference.title?.trim() || translate('memo.database.row.untitled')
  return (
    <>
      <div className="memo-reference-row">
        <IconButton
          icon={ChevronRight}
          label={`${translate(isExpanded ? 'common.collapse.label' : 'memory.show.more')} ${title}`}
          className="memo-reference-toggle"
          data-size="small"
          aria-expanded={isExpanded}
          aria-controls={listId}
          onClick={onToggle}
        />
        <MemoLink icon={NotebookText} memoId={memoId} title={title} layout={layout} />
        <small>{translate('memo.reference.count.label', { count: positionCount })}</small>
      </div>
      <ul id={listId} hidden={!isExpanded}>
        {positions?.map((position, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two links can stand in the same place
          <li key={at} className="memo-reference-row">
            <MemoLink icon={Link2} memoId={memoId} {...position} layout={layout} />
          </li>
        ))}
      </ul>
    </>
  )
}

interface MemoLinkProps {
  icon: LucideIcon
  memoId: string
  title: string
  anchor?: string
  layout: string
}

function MemoLink({ icon, memoId, title, anchor, layout }: MemoLinkProps) {
  const translate = useTranslate()
  const isWeb = layout === 'web'
  return (
    <a
      href={isWeb ? (memoAddress(memoId, anchor) ?? undefined) : '#'}
      target={isWeb ? '_blank' : undefined}
      rel="noopener noreferrer"
      onClick={event => {
        if (isWeb) return
        event.preventDefault()
        hostBus.emit('editor.memoLink.open', { memoId, ...(anchor ? { anchor } : {}) })
      }}
    >
      <Icon icon={icon} size={14} />
      <span>{title?.trim() || translate('memo.database.row.untitled')}</span>
    </a>
  )
}

const without = (ids: ReadonlySet<string>, id: string) => new Set([...ids].filter(each => each !== id))
