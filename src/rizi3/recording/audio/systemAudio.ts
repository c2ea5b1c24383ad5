import { hostBus } from '../../shell/bus/hostBus.ts'
import { nameOf, stopTracks } from './microphone.ts'

/** The desktop host's channels for the sound of the computer: the other side of an online meeting. */
const CHANNELS = {
  enable: 'orvik-system-audio:enable-loopback',
  disable: 'orvik-system-audio:disable-loopback',
} as const

type Invoke = (channel: string, ...args: unknown[]) => Promise<unknown>

declare global {
  interface Window {
    orvikSystemAudio?: { invoke?: Invoke }
  }
}

declare module '../../shell/bus/hostEvents.ts' {
  interface Asked {
    'memo:system-audio:invoke': {
      question: { channel: string; args: unknown[] }
      reply: { ok?: boolean; result?: unknown; error?: string }
    }
  }
}

class SystemAudioError extends Error {
  override name = 'SystemAudioError'
  constructor(
    readonly code: 'unsupported' | 'permission_denied' | 'capture_failed' | 'no_audio_track',
    message: string = code,
  ) {
    super(message)
  }
}

export function isDesktopShell(): boolean {
  return /orvik-?desktop/i.test(globalThis.navigator?.userAgent ?? '')
}

/** Reaches the desktop host through the container around the page. */
export async function invokeHostSystemAudio(channel: string, ...args: unknown[]): Promise<unknown> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('[system-audio bridge] 宿主 ipc 响应超时')), 4000)
  })
  try {
    const reply = await Promise.race([
      hostBus.emitAsync('memo:system-audio:invoke', { channel, args }),
      limit,
    ])
    if (reply?.ok) return reply.result
    throw new Error(reply?.error || '[system-audio bridge] 宿主 ipc 调用失败')
  } finally {
    clearTimeout(timer)
  }
}

export function resolveSystemAudioInvoke(given?: Invoke): Invoke | undefined {
  return given ?? window.orvikSystemAudio?.invoke ?? window.orvikDesktop?.invoke
}

/** The sound of the computer, or null where it can't be had: a recording goes on with the microphone alone. */
export async function captureSystemAudio(
  options: { throwOnError?: boolean; invoke?: Invoke } = {},
): Promise<MediaStream | null> {
  try {
    return await capture(resolveSystemAudioInvoke(options.invoke))
  } catch (error) {
    if (options.throwOnError) throw error
    const { code, message } = error as SystemAudioError
    console.warn('[system-audio] capture failed:', code, message)
    return null
  }
}

async function capture(invoke: Invoke | undefined): Promise<MediaStream> {
  if (!navigator.mediaDevices?.getDisplayMedia) throw new SystemAudioError('unsupported')
  await invoke?.(CHANNELS.enable).catch(() => {})
  let stream: MediaStream
  try {
    stream = await navigator.mediaDevices.getDisplayMedia({ audio: true, video: true })
  } catch (error) {
    const isRefused = ['NotAllowedError', 'PermissionDeniedError'].includes(nameOf(error))
    throw new SystemAudioError(
      isRefused ? 'permission_denied' : 'capture_failed',
      isRefused ? undefined : (error as Error).message,
    )
  } finally {
    void invoke?.(CHANNELS.disable).catch(() => {})
  }
  const tracks = stream.getAudioTracks()
  stopTracks(new MediaStream(stream.getVideoTracks()))
  if (!tracks.length) throw new SystemAudioError('no_audio_track')
  return new MediaStream(tracks)
}
