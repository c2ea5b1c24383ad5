/*
 * Draws the three waveforms of a card on a canvas: the live sound, an imitation of it and the
 * progress of playback. Each hands useBars a function that turns a number of bars into levels from
 * 0 to 1; useBars measures the canvas, works out how many bars fit, and paints. While isMoving
 * holds, it asks for another frame after each one; otherwise it paints once per change of width,
 * movement or progress.
 */
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'

const HEIGHT = 24
const BAR = 3
const GAP = 4

/** Draws bars over the width of a canvas, in the colour of its text. The part that was played is in the accent colour. */
function useBars(draw: (bars: number) => readonly number[], isMoving: boolean, played = 0) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const latest = useRef(draw)
  // The effect doesn't depend on draw, which is a new function at each render; the loop reads the
  // newest one from here without starting over.
  latest.current = draw
  const width = useWidth(canvas)
  useEffect(() => {
    const element = canvas.current!
    const ratio = devicePixelRatio || 1
    element.width = width * ratio
    element.height = HEIGHT * ratio
    const context = element.getContext('2d')!
    const bars = Math.floor(width / (BAR + GAP))
    let frame = 0
    const paint = () => {
      // Sets the scale instead of multiplying it, so that it doesn't grow from frame to frame.
      context.setTransform(ratio, 0, 0, ratio, 0, 0)
      context.clearRect(0, 0, width, HEIGHT)
      const levels = latest.current(bars)
      const style = getComputedStyle(element)
      const playedBars = Math.round(Math.max(0, Math.min(1, played)) * bars)
      const paintBars = (from: number, to: number, color: string) => {
        context.fillStyle = color
        context.beginPath()
        for (let index = from; index < to; index++) {
          // A level of 0 still gives a dot of 3 by 3.
          const height = Math.max(BAR, levels[index] * HEIGHT)
          traceRoundedBar(context, index * (BAR + GAP), (HEIGHT - height) / 2, BAR, height, BAR / 2)
        }
        context.fill()
      }
      paintBars(0, playedBars, style.getPropertyValue('--ui-accent'))
      paintBars(playedBars, bars, style.color)
      if (isMoving) frame = requestAnimationFrame(paint)
    }
    paint()
    return () => cancelAnimationFrame(frame)
  }, [width, isMoving, played])
  return canvas
}

function useWidth(element: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0)
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => setWidth(element.current?.clientWidth ?? 0))
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [element])
  return width
}

function traceRoundedBar(
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  width: number,
  height: number,
  radius: number,
) {
  if (context.roundRect) return context.roundRect(x, y, width, height, radius)
  // Older WebKit has no rounded rectangles.
  context.rect(x, y, width, height)
}

/** The sound that is being recorded: low tones in the middle, high ones at both ends. Flat in a pause. */
export function LiveWaveform({ analyser, isPaused }: { analyser: AnalyserNode | null; isPaused: boolean }) {
  const bins = useRef(new Uint8Array(0))
  const canvas = useBars(
    bars => {
      if (isPaused || !analyser) return new Array(bars).fill(0)
      // The array is kept between frames and replaced when the analyser has another number of
      // bins.
      if (bins.current.length !== analyser.frequencyBinCount)
        bins.current = new Uint8Array(analyser.frequencyBinCount)
      analyser.getByteFrequencyData(bins.current as Uint8Array<ArrayBuffer>)
      return mirroredLevels(bins.current, bars)
    },
    !isPaused && analyser !== null,
  )
  return <canvas ref={canvas} className="meeting-waveform" />
}

/** The levels of the bars, from the frequencies of an analyser. */
function mirroredLevels(frequencies: ArrayLike<number>, bars: number): number[] {
  const bands = Math.max(1, Math.ceil(bars / 2))
  // The first three bins are skipped. 14 bars need 7 bands, and 1024 bins give each band 145 of
  // them.
  const size = Math.max(1, Math.floor((frequencies.length - 3) / bands))
  const levels = Array.from({ length: bands }, (_, band) => {
    let sum = 0
    for (let bin = 0; bin < size; bin++) sum += frequencies[3 + band * size + bin] ?? 0
    // Higher bands are raised: the first counts once, the last of 7 about 3.1 times, with 1 as the
    // limit.
    return Math.min(1, (sum / size / 255) * (1 + (band / bands) * 2.5))
  })
  const middle = (bars - 1) / 2
  return Array.from({ length: bars }, (_, bar) => {
    // Of 14 bars, 6 and 7 show band 0, while 0 and 13 show band 6. A single bar has a middle of 0,
    // by which nothing can be divided.
    const band = middle ? Math.round((Math.abs(bar - middle) / middle) * (bands - 1)) : 0
    return levels[Math.min(bands - 1, band)]
  })
}

/** Moves like speech while somebody else records: their sound isn't here. */
export function SimulatedWaveform({ isPaused }: { isPaused: boolean }) {
  const state = useRef({ heights: [] as number[], targets: [] as number[], drawnAt: 0 })
  const canvas = useBars(bars => {
    if (isPaused) return new Array(bars).fill(0)
    const current = state.current
    const now = performance.now()
    if (current.heights.length !== bars) current.heights = new Array(bars).fill(0.15)
    if (current.targets.length !== bars || now - current.drawnAt >= 300) {
      const middle = (bars - 1) / 2
      // At both ends a target is 0.4 of what it would be in the middle.
      current.targets = Array.from(
        { length: bars },
        (_, bar) => (0.2 + Math.random() * 0.8) * (middle ? 1 - (Math.abs(bar - middle) / middle) * 0.6 : 1),
      )
      current.drawnAt = now
    }
    // Goes 12 % of the way per frame: from 0.15 towards 0.65, the next height is 0.21.
    current.heights = current.heights.map((height, bar) => height + (current.targets[bar] - height) * 0.12)
    return current.heights
  }, !isPaused)
  return <canvas ref={canvas} className="meeting-waveform" />
}

/** How far a recording has been played, from 0 to 1. */
export function PlaybackProgressBars({ progress }: { progress: number }) {
  const canvas = useBars(bars => new Array(bars).fill(0.4), false, progress)
  return <canvas ref={canvas} className="meeting-waveform" />
}
