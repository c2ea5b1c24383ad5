import { GRID_BLOCK_SELECTOR } from './databaseImages.ts'

/**
 * Puts pictures in the place of a clone's canvases, which are empty. Databases get pictures of their own, with all
 * their rows. Returns how many canvases were replaced.
 */
export function inlineCanvasesForExport(source: Element, clone: Element): number {
  const drawn = [...source.querySelectorAll('canvas')]
  const empty = [...clone.querySelectorAll('canvas')]
  if (drawn.length !== empty.length) {
    console.warn('[export] 源与克隆的 canvas 数量不一致，跳过位图内联', drawn.length, empty.length)
    return 0
  }
  let count = 0
  for (const [at, canvas] of drawn.entries()) {
    const address = canvas.closest(GRID_BLOCK_SELECTOR) ? undefined : readCanvas(canvas)
    if (!address) continue
    const image = document.createElement('img')
    image.src = address
    image.dataset.gridSnapshot = ''
    image.style.cssText = 'display:block;max-width:100%;height:auto'
    const width = canvas.getBoundingClientRect().width || canvas.offsetWidth
    if (width) image.style.width = `${width}px`
    empty[at].replaceWith(image)
    count++
  }
  return count
}

/** Nothing for an empty canvas, or one that shows pictures of another site. */
function readCanvas(canvas: HTMLCanvasElement): string | undefined {
  if (!canvas.width || !canvas.height) return undefined
  try {
    return canvas.toDataURL('image/png')
  } catch {
    return undefined
  }
}
