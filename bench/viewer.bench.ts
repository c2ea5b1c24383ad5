import type { Page } from 'playwright'
import { type Figure, median, ratio, type Stage } from '../scripts/measure.ts'

export const figures: Figure[] = [
  {
    name: 'pdf-requests-to-first-page',
    limit: 4,
    async measure(stage) {
      const counts: number[] = []
      for (let round = 0; round < 5; round++) counts.push(await withViewer(stage, requestsUntilPicture))
      // Those of the next pages follow at once: now and then, they begin before the picture is seen.
      return median(counts)
    },
  },
  {
    name: 'pdf-first-page-against-renderer',
    limit: 1.2,
    measure: stage =>
      withViewer(stage, async page => {
        const times = { page: [] as number[], renderer: [] as number[] }
        for (let round = 0; round < 12; round++) {
          for (const way of ['page', 'renderer'] as const) {
            const time = await timeUntilPicture(page, way)
            // The first round pays for reading the programs.
            if (round) times[way].push(time)
          }
        }
        return ratio(times.page, times.renderer)
      }),
  },
  {
    name: 'pdf-heap-growth-after-50-documents',
    limit: 10,
    unit: ' %',
    measure: stage =>
      withViewer(stage, async page => {
        const devtools = await page.context().newCDPSession(page)
        const heap = async () => {
          await devtools.send('HeapProfiler.collectGarbage')
          return (await devtools.send('Runtime.getHeapUsage')).usedSize
        }
        const open = new Set<unknown>()
        page.on('request', request => open.add(request))
        page.on('requestfinished', request => open.delete(request))
        page.on('requestfailed', request => open.delete(request))
        for (let round = 0; round < 5; round++) await timeUntilPicture(page, 'page')
        const before = await heap()
        for (let round = 0; round < 50; round++) await timeUntilPicture(page, 'page')
        await page.waitForLoadState('networkidle')
        const growth = (await heap()) / before - 1
        const canvases = await page.locator('canvas').count()
        const left = { workers: page.workers().length - 1, canvases: canvases - 4, requests: open.size }
        if (Object.values(left).some(count => count > 0))
          throw new Error(`Left behind: ${JSON.stringify(left)}`)
        return Math.max(growth * 100, 0)
      }),
  },
]

async function requestsUntilPicture(page: Page): Promise<number> {
  let requests = 0
  page.on('request', request => request.url().endsWith('.pdf') && requests++)
  await timeUntilPicture(page, 'page')
  return requests
}

async function withViewer(stage: Stage, measure: (page: Page) => Promise<number>): Promise<number> {
  const context = await stage.browser.newContext({
    viewport: { width: 390, height: 844 },
    deviceScaleFactor: 2,
  })
  const page = await context.newPage()
  await page.goto(`${stage.hostUrl}pdf_viewer.html`)
  const figure = await measure(page)
  await context.close()
  return figure
}

/** How many milliseconds the page, or the renderer alone, takes from an address to the picture on page 1. */
function timeUntilPicture(page: Page, way: 'page' | 'renderer'): Promise<number> {
  return page.evaluate(async way => {
    const container = document.getElementById('pdf-container')!
    container.replaceChildren()
    const address = `${location.origin}/files/pdf/report.pdf`
    const start = performance.now()
    if (way === 'page') void window.loadPdfFromUrl(address)
    const renderer = way === 'renderer' && (await drawAlone())
    while (!showsPicture()) await new Promise(requestAnimationFrame)
    const time = performance.now() - start
    if (renderer) await renderer.close()
    return time

    function showsPicture(): boolean {
      const canvas = container.querySelector('canvas')
      if (!canvas?.width) return false
      const middle = canvas.getContext('2d')!.getImageData(canvas.width / 2, canvas.height / 4, 1, 1).data
      return middle[3] === 255 && middle[0] + middle[1] + middle[2] < 750
    }

    async function drawAlone() {
      const module = '/src/pdf_viewer/openPdf.ts'
      const { openPdf } = (await import(module)) as typeof import('../src/pdf_viewer/openPdf.ts')
      const opening = openPdf(address)
      const first = await (await opening.opened).getPage(1)
      const viewport = first.getViewport({ scale: (390 / 595) * 2 })
      const canvas = document.createElement('canvas')
      canvas.width = viewport.width
      canvas.height = viewport.height
      container.append(canvas)
      first.render({ canvas, viewport })
      return opening
    }
  }, way)
}
