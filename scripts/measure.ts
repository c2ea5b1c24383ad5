import type { Browser, JSHandle, Page } from 'playwright'

/** One speed figure of the project. Where a bare library does the same work, the figure is the ratio to it in one run. */
export interface Figure {
  name: string
  /** The highest figure that is still good. */
  limit: number
  /** Stands behind the figure, such as " ms"; a ratio has none. */
  unit?: string
  measure(stage: Stage): Promise<number>
}

/** What a measurement may use: the real browser and a running development host with empty storage. */
export interface Stage {
  browser: Browser
  hostUrl: string
}

export function median(values: readonly number[]): number {
  return [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)]
}

/**
 * How many times longer one took than the other, measured in turns. Each time is compared with its neighbour's, as the
 * speed of a machine changes within seconds.
 */
export function ratio(times: readonly number[], others: readonly number[]): number {
  return median(times.map((time, at) => time / others[at]))
}

/** What it takes when the machine has nothing else to do: a busy one only ever adds to it. */
export function undisturbed(times: readonly number[]): number {
  return [...times].sort((a, b) => a - b)[Math.floor(times.length / 4)]
}

/** Makes figures that one run serves: they compare what happened side by side. */
export function figuresOfOneRun<Result>(measureOnce: (stage: Stage) => Promise<Result>) {
  let run: Promise<Result> | undefined
  return (name: string, limit: number, read: (result: Result) => number, unit?: string): Figure => ({
    name,
    limit,
    unit,
    async measure(stage) {
      run ??= measureOnce(stage)
      return read(await run)
    },
  })
}

/** Opens a page, and has it import a file of `bench/`, whose type is `Module`. */
export async function openBenchPage<Module>(
  { browser, hostUrl }: Stage,
  file: string,
  viewport = { width: 1440, height: 900 },
): Promise<{ page: Page; module: JSHandle<Module> }> {
  const page = await browser.newPage({ viewport })
  await page.goto(`${hostUrl}devhost/controls/`)
  const module: JSHandle = await page.evaluateHandle(address => import(address), `/bench/${file}`)
  return { page, module }
}

/** Measures how long the page itself works, in ms: the time that other programs take from it doesn't count. */
export async function threadTimer(page: Page) {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  const timeWorked = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    const read = (name: string) => metrics.find(metric => metric.name === name)!.value
    return (read('TaskDuration') - read('DevToolsCommandDuration')) * 1000
  }
  return async (work: () => Promise<unknown>) => {
    const start = await timeWorked()
    await work()
    return (await timeWorked()) - start
  }
}

/** Measures how long a page works for something, such as a key, until all that follows from it is on the screen. */
export async function pictureTimer(page: Page) {
  const timeOf = await threadTimer(page)
  const nextPicture = () =>
    page.evaluate(
      () => new Promise<void>(over => requestAnimationFrame(() => requestAnimationFrame(() => over()))),
    )
  return (work: () => Promise<unknown>) => timeOf(() => work().then(nextPicture))
}
