import { makePdf, type PdfPlan } from './makePdf.ts'

const REPORT = [
  'The valley was quiet when the first buses left for the coast. By noon the market',
  'was full: apples, bread, two kinds of cheese, and a man who repaired umbrellas.',
  'Everything on this page should be sharp at any zoom, also these small letters.',
  '資料の文字も読めます。漢字、ひらがな、カタカナ、そして数字の 12345。',
]

/** The PDF files of the development host, made when they are first asked for. */
export const documents: Record<string, () => Buffer> = {
  report: once({ title: 'Report of the year', pages: 40, lines: REPORT }),
  scattered: once({ title: 'A scanned report', pages: 40, lines: REPORT, scattered: true }),
  sizes: once({
    title: 'Pages of many sizes',
    pages: 12,
    lines: REPORT,
    sizeOf: page =>
      [[595, 420] as const, [595, 842] as const, [842, 595] as const, [420, 1200] as const][page % 4],
  }),
  letter: once({ title: 'One page', pages: 1, lines: REPORT }),
}

function once(plan: PdfPlan): () => Buffer {
  let file: Buffer | undefined
  return () => {
    file ??= makePdf(plan)
    return file
  }
}
