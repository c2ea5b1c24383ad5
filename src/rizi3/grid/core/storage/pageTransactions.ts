/**
 * Aborts the uncommitted IndexedDB transactions of a page that is left. WebKit would keep them open, and block the
 * transactions of the next page for ever.
 */
export function createPageTransactions() {
  const uncommitted = new Set<IDBTransaction>()
  const aborted = new WeakSet<IDBTransaction>()
  let shown = Promise.resolve()
  /** Resolves `shown`; undefined while the page is shown. */
  let showAgain: (() => void) | undefined

  function abort(transaction: IDBTransaction) {
    try {
      transaction.abort()
      aborted.add(transaction)
    } catch {
      // It ended by itself.
    }
  }

  if (typeof window !== 'undefined') {
    window.addEventListener('pagehide', () => {
      if (!showAgain) shown = new Promise(resolve => (showAgain = resolve))
      for (const transaction of uncommitted) abort(transaction)
      uncommitted.clear()
    })
    window.addEventListener('pageshow', () => {
      showAgain?.()
      showAgain = undefined
    })
  }

  return {
    /** Resolves at once, or when the browser brings a page that was left back from its back/forward cache. */
    pageShown: () => shown,
    begin(transaction: IDBTransaction) {
      if (showAgain) abort(transaction)
      else uncommitted.add(transaction)
    },
    /** Call it as soon as `commit()` was called, since the writes must last from then on, or when the transaction failed. */
    end: (transaction: IDBTransaction) => uncommitted.delete(transaction),
    /** Whether the transaction was aborted only because the page was left, and can be run again. */
    wasLeft: (transaction: IDBTransaction) => aborted.has(transaction),
  }
}
