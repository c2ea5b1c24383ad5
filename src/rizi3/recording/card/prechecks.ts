import { hostBus } from '../../shell/bus/hostBus.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import type { SharedStateClaim } from '../coordination/sharedState.ts'
import { tabRecordingLock } from '../coordination/tabRecordingLock.ts'
import { RecordingNoticeKind } from '../status.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface Asked {
    'editor.request.microphone': { question: { cardId: string }; reply: { data?: { granted?: unknown } } }
  }
}

interface PrecheckResult {
  ok: boolean
  /** Shown in the card. */
  notice?: RecordingNoticeKind
  /** The host shows it, too. */
  toastType?: RecordingNoticeKind
}

interface Situation {
  cardId: string
  /** The host records, not this page. */
  isDelegated: boolean
  isOtherCardRecording: boolean
  /** Held by the tab that records. Null when that is this card. */
  otherTab: SharedStateClaim | null
}

const refused = (notice?: RecordingNoticeKind, toastType?: RecordingNoticeKind): PrecheckResult => ({
  ok: false,
  notice,
  toastType,
})

/** Whether a recording may start or go on now. When it may, this page holds the tab lock. */
export async function runRecordingPrechecks(situation: Situation): Promise<PrecheckResult> {
  const { cardId, isDelegated, isOtherCardRecording, otherTab } = situation
  if (isDelegated && getHostProps()?.forceReadonly === true) return refused()
  if (isOtherCardRecording) {
    console.log('[AIMeetingNote] 文档内已有其他卡片正在录音')
    return refused(RecordingNoticeKind.CROSS_CARD_RECORDING)
  }
  return isDelegated ? askHostForMicrophone(cardId) : checkOwnMicrophone(otherTab)
}

async function checkOwnMicrophone(otherTab: SharedStateClaim | null): Promise<PrecheckResult> {
  if (otherTab?.value) {
    console.log('[AIMeetingNote] 其他窗口正在录音，当前场景:', otherTab.value)
    return refused(RecordingNoticeKind.CROSS_TAB_RECORDING)
  }
  if (!navigator.mediaDevices?.getUserMedia) {
    console.warn('[AIMeetingNote] 当前环境不支持 getUserMedia')
    return refused(RecordingNoticeKind.HTTPS_REQUIRED)
  }
  try {
    const devices = await navigator.mediaDevices.enumerateDevices()
    if (!devices.some(({ kind }) => kind === 'audioinput')) {
      console.warn('[AIMeetingNote] 未检测到麦克风设备')
      return refused(RecordingNoticeKind.MIC_UNAVAILABLE, RecordingNoticeKind.MIC_UNAVAILABLE)
    }
  } catch (error) {
    console.warn('[AIMeetingNote] enumerateDevices 失败，继续 Start 流程', error)
  }
  if (!(await tabRecordingLock.acquire())) {
    console.log('[AIMeetingNote] 同源其他 tab 正在录音')
    return refused(RecordingNoticeKind.CROSS_TAB_RECORDING)
  }
  if (await isMicrophoneDenied()) {
    console.warn('[AIMeetingNote] 浏览器禁用了麦克风权限')
    return refused(RecordingNoticeKind.MIC_PERMISSION_DENIED, RecordingNoticeKind.MIC_PERMISSION_DENIED)
  }
  return { ok: true }
}

async function isMicrophoneDenied(): Promise<boolean> {
  try {
    const { state } = await navigator.permissions.query({ name: 'microphone' as PermissionName })
    return state === 'denied'
  } catch {
    // Some browsers can't be asked; opening the microphone tells.
    return false
  }
}

async function askHostForMicrophone(cardId: string): Promise<PrecheckResult> {
  try {
    const reply = await hostBus.emitAsync('editor.request.microphone', { cardId })
    const granted = String(reply?.data?.granted)
    if (granted === '1') return { ok: true }
    if (granted === '2') {
      console.log('[AIMeetingNote] 麦克风权限被占用')
      return refused()
    }
    console.warn(
      granted === '0' ? '[AIMeetingNote] 麦克风权限被拒绝' : '[AIMeetingNote] invalid mic grant',
      reply,
    )
    const isDenied = granted === '0'
    return refused(
      isDenied ? RecordingNoticeKind.MIC_PERMISSION_DENIED : RecordingNoticeKind.MIC_PERMISSION_ERROR,
    )
  } catch (error) {
    console.warn('[AIMeetingNote] 请求麦克风权限失败', error)
    return refused(RecordingNoticeKind.MIC_PERMISSION_ERROR)
  }
}
