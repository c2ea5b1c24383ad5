import { useEffect, useRef, useState } from 'react'
import { hostBus } from '../../shell/bus/hostBus.ts'
import type { UnknownTypeInfo } from '../../shell/editorStore.ts'
import { Platform } from '../../shell/platform.ts'
import { reportTelemetry } from '../../shell/services/telemetry.ts'
import { isRecord } from './upgradeAvailability.ts'

/** What gets the newer build: this memo alone, or everything. */
export type UpgradeScope = 'current' | 'all'

declare module '../../shell/bus/hostEvents.ts' {
  interface Asked {
    /** Changes to a newer page that the app has, or will have. */
    'editor.package.switch': { question: object; reply: unknown }
    'editor.upgrade': {
      question: { reason: 'unknown-node'; scope: UpgradeScope; unknownNode: UnknownTypeInfo | null }
      reply: unknown
    }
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
    leave.current = () => {
      isOver = true
      clearTimeout(timer)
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

    const request = Platform.isApp() ? requestAppPackageSwitch() : requestFromHost(scope, unknownNode)
    void request.then(result => finish(result, 'no_result'))
  }

  return { upgrading, requestUpgrade, timedOut }
}

const SWITCH_RESULTS = ['done', 'skipped', 'busy'] as const

/** Lets the native app change to a newer page. Null when it doesn't say that it will. */
export async function requestAppPackageSwitch(): Promise<{ status: (typeof SWITCH_RESULTS)[number] } | null> {
  const reply = await ask(() => hostBus.emitAsync('editor.package.switch', {}))
  const fields = isRecord(reply) && isRecord(reply.data) ? reply.data : reply
  const status = SWITCH_RESULTS.find(result => isRecord(fields) && fields.status === result)
  return status ? { status } : null
}

/** A host that takes the request up answers with a record that names no failure. */
async function requestFromHost(scope: UpgradeScope, unknownNode: UnknownTypeInfo | null) {
  const reply = await ask(() =>
    hostBus.emitAsync('editor.upgrade', { reason: 'unknown-node', scope, unknownNode }),
  )
  return isRecord(reply) && reply.success !== false && !reply.error && !reply.code ? reply : null
}

async function ask(question: () => Promise<unknown>): Promise<unknown> {
  try {
    return await question()
  } catch (error) {
    console.warn('[VersionCompat] the host refused', error)
    return null
  }
}
