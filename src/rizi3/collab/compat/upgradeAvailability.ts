import { useEffect, useState } from 'react'
import { isRecord } from '../../../common/isRecord.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { Platform } from '../../shell/platform.ts'
import { MEMO_FORMAT_VERSION } from '../connection/connectionConfig.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface Asked {
    /** Whether the host has a newer build of this page. */
    'editor.upgrade.check': {
      question: BuildVersion
      reply: { hasUpdate?: boolean; remoteVersion?: string }
    }
  }
  interface ToHost {
    'editor.upgrade.check.request': BuildVersion
  }
  interface ToPage {
    'editor.upgrade.check.response': { hasUpdate?: boolean }
  }
}

interface BuildVersion {
  version: string
  versionNumber: string
}

const buildVersion = (): BuildVersion => ({
  version: MEMO_FORMAT_VERSION,
  versionNumber: String(import.meta.env.VITE_VERSION),
})

export interface UpgradeAvailability {
  state: 'checking' | 'has-update' | 'no-update'
  from?: 'app' | 'app-timeout' | 'host' | 'timeout'
  /** The reply that says so. */
  detail?: unknown
}

/** Without a reply by then, there may well be an update. In ms, like all times here. */
const PATIENCE = 5000
/** An answer that comes at once would make the dialog flicker. */
const LEAST_CHECKING_TIME = 800

/** Asks the host once whether a newer build exists. Any doubt counts as one. Only the native app replies to the question itself. */
export function useUpgradeAvailability(): UpgradeAvailability {
  const [availability, setAvailability] = useState<UpgradeAvailability>({ state: 'checking' })
  useEffect(() => {
    const start = Date.now()
    let isOver = false
    let timer = setTimeout(
      () => settle({ state: 'has-update', from: Platform.isApp() ? 'app-timeout' : 'timeout' }),
      PATIENCE,
    )
    function settle(answer: UpgradeAvailability) {
      if (isOver) return console.log('[VersionCompat] too late:', answer)
      isOver = true
      clearTimeout(timer)
      console.log('[VersionCompat] availability:', answer)
      timer = setTimeout(() => setAvailability(answer), start + LEAST_CHECKING_TIME - Date.now())
    }
    let endWaiting = () => {}
    if (Platform.isApp()) {
      void queryAppUpgradeAvailability().then(detail =>
        settle({ state: detail.hasUpdate ? 'has-update' : 'no-update', from: 'app', detail }),
      )
    } else {
      endWaiting = hostBus.on('editor.upgrade.check.response', detail =>
        settle({ state: detail.hasUpdate === false ? 'no-update' : 'has-update', from: 'host', detail }),
      )
      hostBus.emit('editor.upgrade.check.request', buildVersion())
    }
    return () => {
      isOver = true
      clearTimeout(timer)
      endWaiting()
    }
  }, [])
  return availability
}

interface ParsedReply {
  hasUpdate: boolean
  remoteVersion?: unknown
  reason: 'app' | 'app:unrecognized' | 'app:fail'
}

export async function queryAppUpgradeAvailability(): Promise<ParsedReply> {
  try {
    const reply = await hostBus.emitAsync('editor.upgrade.check', buildVersion())
    return parseUpgradeAvailabilityReply(reply)
  } catch (error) {
    console.warn('[VersionCompat] the host cannot be asked', error)
    return { hasUpdate: true, reason: 'app:fail' }
  }
}

/** Hosts say it in many ways: in the reply or its `data`, as a truth value or a text. */
export function parseUpgradeAvailabilityReply(reply: unknown): ParsedReply {
  const fields = isRecord(reply) ? reply : {}
  const data = isRecord(fields.data) ? fields.data : {}
  const remoteVersion = data.remoteVersion ?? fields.remoteVersion
  const version = remoteVersion === undefined ? {} : { remoteVersion }
  const said = [data.hasUpdate, fields.data, fields.hasUpdate, reply].find(each =>
    ['true', 'false'].includes(String(each)),
  )
  if (said !== undefined) return { hasUpdate: String(said) === 'true', ...version, reason: 'app' }
  console.warn('[VersionCompat] reply not recognised:', reply)
  return { hasUpdate: true, ...version, reason: 'app:unrecognized' }
}
