import { useEffect, useRef, useState } from 'react'
import { isRecord } from '../../../common/isRecord.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import type { UnknownTypeInfo } from '../../shell/editorStore.ts'
import { Platform } from '../../shell/platform.ts'
import { reportTelemetry } from '../../shell/services/telemetry.ts'

/** What gets the newer build: this memo alone, or everything. */
export type UpgradeScope = 'current' | 'all'

declare module '../../shell/bus/hostEvents.ts' {
  interface Asked {
    /** Changes to a newer page that the app has, or will have. */
    'editor.package.switch': {
      question: Record<string, never>
      reply: { status?: 'done' | 'skipped' | 'busy' }
    }
  }
  interface ToHost {
    'editor.upgrade.request': {
      reason: 'unknown-node'
      scope: UpgradeScope
      unknownNode: UnknownTypeInfo | null
    }
  }
  interface ToPage {
    /** The host takes the request up, unless `success` is false or it names an error. */
    'editor.upgrade.response': { success?: boolean; error?: string; code?: number | string }
  }
}

/** How long the host may take, in ms. */
const PATIENCE = 30_000

/** Asks the host to bring a newer build, and calls back when it has taken that up. */
export function useUpgradeRequest(unknownNode: UnknownTypeInfo | null, onComplete: () => void) {
  const [upgrading, setUpgrading] = useState(false)
  const [timedOut, setTimedOut] = useState(false)
  const leave = useRef(() => {})
  useEffect(() => () => leave.current(), [])

  function requestUpgrade(scope: UpgradeScope = 'current') {
    if (upgrading) return
    setUpgrading(true)
    setTimedOut(false)
    const start = Date.now()
    let isOver = false
    const timer = setTimeout(() => finish(null, 'timeout'), PATIENCE)
    let endWaiting = () => {}
    leave.current = () => {
      isOver = true
      clearTimeout(timer)
      endWaiting()
    }

    function finish(result: unknown, failKind: 'timeout' | 'no_result') {
      if (isOver) return
      leave.current()
      setUpgrading(false)
      const waitedMs = Date.now() - start
      console.log('[VersionCompat] upgrade request over', result, waitedMs)
      if (result) return onComplete()
      setTimedOut(true)
      reportTelemetry({
        category: 'editor',
        type: 'UpgradeRequestFailed',
        scene: 'compat_upgrade_request',
        severity: 'degraded',
        errmsg: failKind,
        extra: { failKind, waitedMs, ...(Platform.isApp() ? {} : { scope }), unknownNode },
      })
    }

    if (Platform.isApp()) {
      void requestAppPackageSwitch().then(result => finish(result, 'no_result'))
    } else {
      endWaiting = hostBus.on('editor.upgrade.response', reply => finish(isTakenUp(reply), 'no_result'))
      hostBus.emit('editor.upgrade.request', { reason: 'unknown-node', scope, unknownNode })
    }
  }

  return { upgrading, requestUpgrade, timedOut }
}

const SWITCH_RESULTS = ['done', 'skipped', 'busy'] as const

/** Lets the native app change to a newer page. Null when it doesn't say that it will. */
export async function requestAppPackageSwitch(): Promise<{ status: (typeof SWITCH_RESULTS)[number] } | null> {
  let reply: unknown
  try {
    reply = await hostBus.emitAsync('editor.package.switch', {})
  } catch (error) {
    console.warn('[VersionCompat] the host refused', error)
  }
  const fields = isRecord(reply) && isRecord(reply.data) ? reply.data : reply
  const status = SWITCH_RESULTS.find(result => isRecord(fields) && fields.status === result)
  return status ? { status } : null
}

/** A web or desktop host takes the request up with a record that names no failure. */
function isTakenUp(reply: unknown): boolean {
  return isRecord(reply) && reply.success !== false && !reply.error && !reply.code
}
