import { type SyntheticEvent, useLayoutEffect, useState } from 'react'
import { useTranslate } from '../../shell/i18n.ts'
import { publicRevocations } from '../host/createPublicRealtime.ts'
import { registerGridRuntime } from '../host/registerGridRuntime.ts'
import { DatabaseSurface, PAGE_MAX_ROWS } from '../ui/surface/DatabaseSurface.tsx'
import { useReturnedAccess } from '../ui/surface/useReturnedAccess.ts'
import './databasePageStyles.ts'

/** Nothing of a public table gets to the clipboard through the grid. */
const stop = (event: SyntheticEvent) => event.stopPropagation()

/** A table of a public memo, for reading only. It follows what others change. */
export function PublicGridView({ tableId, standalone = false }: { tableId: string; standalone?: boolean }) {
  registerGridRuntime()
  const translate = useTranslate()
  const [unavailable, setUnavailable] = useState<string>()
  useReturnedAccess(unavailable === tableId ? tableId : undefined, () => setUnavailable(undefined))

  useLayoutEffect(() => {
    return publicRevocations.subscribe(revoked => {
      if (revoked === tableId) setUnavailable(tableId)
    })
  }, [tableId])

  if (!tableId) return null
  if (unavailable === tableId) {
    return (
      <p role="status" className="database-page-message">
        {translate('memo.database.load.nopermission')}
      </p>
    )
  }
  return (
    <div onCopyCapture={stop} onCutCapture={stop} onPasteCapture={stop}>
      <DatabaseSurface
        key={tableId}
        tableId={tableId}
        readonly
        viewBarMode="desktop"
        hotkeyScope="surface"
        maxRows={standalone ? PAGE_MAX_ROWS : undefined}
        onUnavailable={() => setUnavailable(tableId)}
      />
    </div>
  )
}
