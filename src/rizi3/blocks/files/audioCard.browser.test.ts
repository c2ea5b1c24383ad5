import { afterEach, expect, test, vi } from 'vitest'
import { audioCardParts } from './audioCard.ts'

/** Sound without a loudspeaker. */
class TestAudio {
  static latest: TestAudio
  paused = true
  currentTime = 0
  readonly src: string
  ontimeupdate = () => {}
  onpause = () => {}
  constructor(address: string) {
    this.src = new URL(address).href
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

test('the time of a file that plays stands apart from its size', () => {
  vi.stubGlobal('Audio', TestAudio)
  const [play, info] = audioCardParts({ url: 'https://a.example/3.mp3', size: '2048', cardStyle: 'file' })
  document.body.append(play, info)
  play.click()
  TestAudio.latest.currentTime = 61
  TestAudio.latest.ontimeupdate()
  expect(info.textContent).toMatch(/ KB 1:01$/)
})

test('a recording whose address has other letters goes on where it was paused', () => {
  vi.stubGlobal('Audio', TestAudio)
  const [button] = audioCardParts({ url: 'https://a.example/会议 1.mp3' })
  document.body.append(button)
  button.click()
  const played = TestAudio.latest
  button.click()
  button.click()
  expect(TestAudio.latest).toBe(played)
  expect(played.paused).toBe(false)
})
