import type { GridExportSnapshot } from '../../grid/ui/export/captureGridSnapshot.ts'

/** What an export of a memo looks like. Sizes are in CSS pixels. */
export interface MemoExportOptions {
  /** Of the PNG. */
  fileName?: string
  /** Stands above the text. */
  title?: string
  backgroundColor?: string
  paperFormat?: string
  /** Of a PNG, in place of the paper's width. */
  containerWidth?: number
  /** In per cent: how large the HTML is printed. */
  pdfScale?: number
  paddingTop?: number
  paddingBottom?: number
  paddingLeft?: number
  paddingRight?: number
  titleMarginTop?: number
  titleMarginBottom?: number
  footerMarginTop?: number
  /** In ms. */
  waitImageTimeoutMs?: number
  /** Logs the pictures that the export waits for. */
  debug?: boolean
  showFooter?: boolean
  /** Device pixels of a PNG for each CSS pixel, from 2 to 3. */
  scale?: number
  /** Is exported in place of the open memo. */
  sourceSnapshot?: HTMLElement
  /** What the databases show, when that was read before. */
  gridSnapshots?: readonly (GridExportSnapshot | null)[]
  /** How long a PNG waits for further requests, in ms. */
  debounceMs?: number
}

export const DEFAULTS = {
  backgroundColor: '#ffffff',
  paddingTop: 0,
  paddingBottom: 24,
  paddingLeft: 48,
  paddingRight: 48,
  titleMarginTop: 70,
  titleMarginBottom: 24,
  footerMarginTop: 67,
  waitImageTimeoutMs: 15_000,
  showFooter: true,
  debounceMs: 180,
} satisfies MemoExportOptions

/** At 96 pixels an inch. */
const PAPER_WIDTHS: Readonly<Record<string, number>> = {
  a3: 1123,
  a4: 794,
  a5: 559,
  letter: 816,
  legal: 816,
}

export function paperFormatWidth(format = 'a4'): number {
  return PAPER_WIDTHS[format.toLowerCase()] ?? PAPER_WIDTHS.a4
}

/** The range of the browsers' own print dialogs. */
export function normalizePdfScale(scale: unknown): number {
  const perCent = Number(scale)
  return perCent > 0 ? Math.min(200, Math.max(10, perCent)) : 100
}

/** A name that every file system takes, with the ending ".png". */
export function normalizeExportFileName(name = ''): string {
  const base = name
    .replace(/\.png$/i, '')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: file systems refuse them
    .replace(/[\u0000-\u001f\u007f\\/:*?"<>|]+/g, ' ')
    .trim()
    .slice(0, 120)
  return `${base || `memo_${Date.now()}`}.png`
}
