import { drawEverything } from '../../ui/scrolling/nearViewport.ts'

const LOOK_AGAIN = 50

/**
 * Has the memo draw what it keeps for later because nobody sees it yet, and waits until nothing in it is busy any
 * more. Returns what lets it be lazy again.
 */
export async function drawWholeMemo(source: Element, timeoutMs: number): Promise<() => void> {
  const release = drawEverything()
  const end = performance.now() + timeoutMs
  // What has just been told to draw says so in its next frame.
  do await new Promise(resolve => setTimeout(resolve, LOOK_AGAIN))
  while (source.querySelector('[aria-busy="true"]') && performance.now() < end)
  return release
}
