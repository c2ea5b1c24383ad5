import { afterEach, expect, test, vi } from 'vitest'
import { audioCardParts } from './audioCard.ts'

/** Sound without a loudspeaker. */
class TestAudio {
  static latest: TestAudio
  paused = true
  currentTime = 0
  ontimeupdate = () => {}
  onpause = () => {}
  constructor(readonly src: string) {
    TestAudio.latest = this
  }
  async play() {
    this.paused = false
  }
  pause() {
    if (this.paused) return
    this.paused = true
    this.onpause()
  }
}

afterEach(() => {
  vi.unstubAllGlobals()
  document.body.replaceChildren()
})

test('one recording plays at a time, until its memo closes', () => {
  vi.stubGlobal('Audio', TestAudio)
  const [first, second] = ['https://a.example/1.mp3', 'https://a.example/2.mp3'].map(url => {
    const parts = audioCardParts({ url })
    document.body.append(...parts)
    return parts[0]
  })
  const pressed = () => [first, second].map(button => button.ariaPressed)
  first.click()
  expect(pressed()).toEqual(['true', 'false'])
  second.click()
  expect(pressed()).toEqual(['false', 'true'])
  TestAudio.latest.ontimeupdate()
  expect(TestAudio.latest.paused).toBe(false)

  document.body.replaceChildren()
  TestAudio.latest.ontimeupdate()
  expect(TestAudio.latest.paused).toBe(true)
})
