import { createEmitter } from '../../../../common/createEmitter.ts'
import { type GridSession, reportError, t, type ViewPreference, type ViewTarget } from '../../core/index.ts'

export type ShownPreferences = ReturnType<typeof createViewPreferences>

/** Tells views apart, also those that the server doesn't know yet. */
export const viewKey = ({ viewId, draftId }: ViewTarget) => viewId ?? `draft:${draftId}`

/** What this device remembers of the view that is shown: what is searched for, closed groups and the heights of rows. */
export function createViewPreferences({ tableId, persistence }: GridSession) {
  const changes = createEmitter()
  let key: string | null = null
  let current: ViewPreference = {}

  function show(next: ViewPreference) {
    current = next
    changes.emit()
  }

  function store(patch: ViewPreference) {
    if (key === null || !Object.keys(patch).length) return
    persistence.viewPreferences.patchView(tableId, key, patch).catch(report)
  }

  return {
    get: () => current,
    subscribe: changes.subscribe,
    /** Another view is shown, or the same one under the id that the server gave it. */
    open(target: ViewTarget, isSameView = false) {
      const next = viewKey(target)
      if (next === key) return
      const isEarly = key === null
      key = next
      // What was changed before the view was known belongs to it.
      if (isEarly || isSameView) store(current)
      else show({})
      if (isSameView && !isEarly) return
      persistence.viewPreferences.get(tableId).then(stored => {
        const own = stored?.byView[next]
        if (key === next && own) show(merged(own, current))
      }, report)
    },
    patch(patch: ViewPreference) {
      show(merged(current, patch))
      store(patch)
    },
  }
}

/** Heights that nobody changes stay the same object: the canvas draws all rows anew with another one. */
function merged(below: ViewPreference, above: ViewPreference): ViewPreference {
  const rowHeights = above.rowHeights && { ...below.rowHeights, ...above.rowHeights }
  return { ...below, ...above, ...(rowHeights && { rowHeights }) }
}

function report(error: unknown) {
  const message = t('common.operation.failed.label')
  reportError({ kind: 'saveFailed', step: 'viewPreferences', message, detail: error })
}
