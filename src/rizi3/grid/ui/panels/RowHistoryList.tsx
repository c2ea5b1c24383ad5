import { useCallback, useEffect, useState, useSyncExternalStore } from 'react'
import { isRecord } from '../../../../common/isRecord.ts'
import { i18n, useTranslate } from '../../../shell/i18n.ts'
import { Avatar } from '../../../ui/controls/Avatar.tsx'
import { BusyIndicator } from '../../../ui/controls/BusyIndicator.tsx'
import { Button } from '../../../ui/controls/Button.tsx'
import {
  type GridField,
  type RowTimeline,
  type RowTimelineEntry,
  subscribeFieldRefs,
  t,
} from '../../core/index.ts'
import { getPerson, listPersons, loadPersons } from '../cells/persons.ts'
import { ShownValue } from './RowValueEditor.tsx'

const ACTIONS: Readonly<Record<string, string>> = {
  ROW_CREATE: 'memo.database.add.row',
  ROW_DELETE: 'memo.database.delete.row',
}

type FieldChange = Partial<RowTimelineEntry['changes'][string]>

interface RowHistoryListProps {
  fields: readonly GridField[]
  loadHistory(page: { pageCursor?: string }): Promise<RowTimeline>
}

/** Who changed what in a row, the newest first. */
export function RowHistoryList({ fields, loadHistory }: RowHistoryListProps) {
  const translate = useTranslate()
  const [pages, setPages] = useState<readonly RowTimeline[]>([])
  const [state, setState] = useState<'loading' | 'failed' | 'ready'>('loading')
  const last = pages.at(-1)

  const load = useCallback(
    async (pageCursor?: string) => {
      setState('loading')
      try {
        const page = await loadHistory(pageCursor ? { pageCursor } : {})
        setPages(before => (pageCursor ? [...before, page] : [page]))
        setState('ready')
      } catch {
        setState('failed')
      }
    },
    [loadHistory],
  )
  useEffect(() => void load(), [load])
  useEffect(() => void loadPersons().catch(() => {}), [])
  useSyncExternalStore(subscribeFieldRefs, listPersons)

  const entries = pages.flatMap(page => page.content)
  return (
    <div className="grid-history">
      {entries.map(entry => (
        <HistoryEntry key={entry.opId} entry={entry} fields={fields} />
      ))}
      {state === 'loading' && <BusyIndicator />}
      {state === 'ready' && !entries.length && <p>{translate('common.empty.label')}</p>}
      {state === 'failed' && (
        <p role="status">
          {translate('memo.database.load.failed')}
          <Button data-size="small" onClick={() => void load(last?.pageCursor)}>
            {translate('memo.database.retry')}
          </Button>
        </p>
      )}
      {state === 'ready' && last?.hasNext && last.pageCursor && (
        <Button data-style="ghost" data-size="small" onClick={() => void load(last.pageCursor)}>
          {translate('common.more.label')}
        </Button>
      )}
    </div>
  )
}

function HistoryEntry({ entry, fields }: { entry: RowTimelineEntry; fields: readonly GridField[] }) {
  const translate = useTranslate()
  const person = getPerson(entry.actorId)
  const name = person?.name ?? translate('memo.database.person.unknown')
  const time = new Date(entry.ts).toLocaleString(i18n.language, { dateStyle: 'medium', timeStyle: 'short' })
  const action = ACTIONS[entry.opType]
  return (
    <article>
      <Avatar name={name} src={person?.avatarUrl} color={person?.color} size={24} decorative />
      <div>
        <header>
          <strong>{name}</strong> <time>{time}</time>
        </header>
        {action && <p>{t(action)}</p>}
        {historyChanges(entry).map(([fieldId, change]) => {
          const known = fields.find(field => field.fieldId === fieldId)
          const { name = fieldId, uidt = known?.uidt ?? '' } = change
          // The column may have another type by now.
          const field = { fieldId, tableId: '', name, ...known, uidt }
          return (
            <div key={fieldId} className="grid-history-change">
              <span className="grid-history-field">{field.name}</span>
              {!action && (
                <>
                  <del>
                    <ShownValue field={field} value={change.oldValue} />
                  </del>
                  <span aria-hidden="true">→</span>
                </>
              )}
              <ShownValue field={field} value={change.newValue} />
            </div>
          )
        })}
      </div>
    </article>
  )
}

/** The changed fields of an entry. Keys that begin with "__" are the server's own; some servers tell only the new value. */
function historyChanges({ changes }: RowTimelineEntry): [string, FieldChange][] {
  return Object.entries(isRecord(changes) ? changes : {})
    .filter(([fieldId]) => !fieldId.startsWith('__'))
    .map(([fieldId, change]) => [fieldId, isRecord(change) ? change : { newValue: change }])
}
