import { useEffect, useRef } from 'react'
import { subscribeHostProps } from '../../../shell/config/hostConfiguration.ts'
import { getGridTable } from '../../core/index.ts'

const ASK_AGAIN = 30_000

/**
 * Asks for a table that was refused or deleted until the server shows it again: no event tells that. Without a table
 * it does nothing.
 */
export function useReturnedAccess(tableId: string | undefined, onReturned: () => void): void {
  const latest = useRef(onReturned)
  latest.current = onReturned
  useEffect(() => {
    if (!tableId) return undefined
    let isLeft = false
    async function ask() {
      if (document.visibilityState !== 'visible') return
      const answer = await getGridTable(tableId!).catch(() => null)
      if (!isLeft && answer?.code === 0) latest.current()
    }
    const timer = setInterval(ask, ASK_AGAIN)
    const endProps = subscribeHostProps(() => void ask())
    document.addEventListener('visibilitychange', ask)
    window.addEventListener('online', ask)
    return () => {
      isLeft = true
      clearInterval(timer)
      endProps()
      document.removeEventListener('visibilitychange', ask)
      window.removeEventListener('online', ask)
    }
  }, [tableId])
}
