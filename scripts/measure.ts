import type { Browser } from 'playwright'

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
