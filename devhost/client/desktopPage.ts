/** Whether a desktop shell stands around this host. It has to be there before a memo opens, so it is part of the address. */
export const isDesktop = new URLSearchParams(location.search).has('desktop')

/** Makes a page believe that it runs in the desktop app, on a computer that plays sound: the other side of a meeting. */
export function prepareDesktopPage(page: Window) {
  const userAgent = `${page.navigator.userAgent} OrvikDesktop/1.6.0`
  Object.defineProperty(page.navigator, 'userAgent', { get: () => userAgent })
  if (page.navigator.mediaDevices) page.navigator.mediaDevices.getDisplayMedia = async () => playMelody()
}

/** Four notes, again and again, in a stream that nobody hears. */
function playMelody(): MediaStream {
  const context = new AudioContext()
  const sound = new OscillatorNode(context)
  const destination = context.createMediaStreamDestination()
  sound.connect(new GainNode(context, { gain: 0.3 })).connect(destination)
  const notes = [262, 330, 392, 330]
  for (let beat = 0; beat < 7200; beat++)
    sound.frequency.setValueAtTime(notes[beat % notes.length], context.currentTime + beat / 2)
  sound.start()
  return destination.stream
}
