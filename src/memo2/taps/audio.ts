import type { NativeResult } from '../../bridge/messages.ts'
import { MemoCommand } from '../commands.ts'

type ButtonState = 'ico-play' | 'ico-loading' | 'ico-pause'

function show(button: Element, state: ButtonState) {
  button.classList.remove('ico-play', 'ico-loading', 'ico-pause')
  button.classList.add(state)
}

/** Shows every audio clip as stopped. */
export function resetMemoAudioButtons(root: ParentNode): void {
  for (const button of root.querySelectorAll('.is-audio .audio-btn')) show(button, 'ico-play')
}

/** Starts or stops a clip, which the native app plays. */
export function toggleMemoAudio(audio: Element, info: Record<string, unknown>, root: ParentNode): void {
  const button = audio.querySelector('.audio-btn')
  if (!button) return
  const isPlaying = button.classList.contains('ico-pause')
  const isLoading = button.classList.contains('ico-loading')
  resetMemoAudioButtons(root)
  // A clip that has played before starts at once.
  if (!isPlaying && !isLoading)
    show(button, button.classList.contains('loaded') ? 'ico-pause' : 'ico-loading')

  const message = {
    cmdId: MemoCommand.AUDIO_PLAY_PAUSE,
    params: {
      ...info,
      playFlag: isPlaying ? 0 : 1,
      success({ data }: NativeResult) {
        const plays = Number((data as { playFlag?: number } | undefined)?.playFlag) === 1
        show(button, plays ? 'ico-pause' : 'ico-play')
        if (plays) button.classList.add('loaded')
      },
      fail(result: NativeResult) {
        console.log('音频播放暂停失败', result)
        show(button, 'ico-play')
      },
    },
  }
  console.log('音频播放暂停', message)
  window.vesk?.sendMessage(message)
}
