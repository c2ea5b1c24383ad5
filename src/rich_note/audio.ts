import { inNote } from './noteRoot.ts'
import { showOnly } from './ownState.ts'

type AudioState = 'play' | 'pause'

/** Shows every audio button as "play": nothing plays any more. */
export function handlePlayEnd() {
  for (const button of inNote('.audio-btn')) show(button, 'play')
}

/** Starts or pauses an audio piece, as far as the page shows it; tells whether the app should play. */
export function toggleAudio(button: Element): boolean {
  const starts = button.classList.contains('ico-play')
  handlePlayEnd()
  if (starts) show(button, 'pause')
  return starts
}

function show(button: Element, state: AudioState) {
  showOnly(button, ['class', 'style'], () => {
    button.classList.remove('ico-play', 'ico-pause')
    button.classList.add(`ico-${state}`)
    const picture = `background-image: url(images/ico_audio_${state}.svg); background-size: 30px auto;`
    button.setAttribute('style', picture)
  })
}
