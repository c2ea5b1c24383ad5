import { NewestEntries } from '../../../../common/newestEntries.ts'

/** The pictures of the latest sources, as SVG text. */
export const svgCache = new NewestEntries<string>(100)

export type DiagramErrorKind = '' | 'import' | 'syntax'

/** A source that can't be drawn, or a library that didn't load. */
export class DiagramError extends Error {
  constructor(
    readonly kind: DiagramErrorKind,
    message: string,
  ) {
    super(message)
  }
}

interface Turn {
  isPreferred(): boolean
  begin(): void
}

const waiting: Turn[] = []
let isBusy = false

/** One picture is drawn at a time: first those that the user sees. */
async function takeTurn(isPreferred: () => boolean) {
  if (isBusy) await new Promise<void>(begin => waiting.push({ isPreferred, begin }))
  isBusy = true
}

/** The page gets to act between two pictures. */
function endTurn() {
  setTimeout(() => {
    const next = waiting.find(({ isPreferred }) => isPreferred()) ?? waiting[0]
    if (!next) {
      isBusy = false
      return
    }
    waiting.splice(waiting.indexOf(next), 1)
    next.begin()
  })
}

interface DrawOptions {
  cache: boolean
  isPreferred(): boolean
  /** Whether nobody waits for the picture any more. */
  isOver(): boolean
}

/** Draws a source once it is its turn. Null when nobody waits for the picture any more. */
export async function drawDiagram(source: string, options: DrawOptions): Promise<string | null> {
  const { renderMermaid } = await import('./renderMermaid.ts').catch(error => {
    throw new DiagramError('import', error?.message || 'Diagram library load failed')
  })
  await takeTurn(options.isPreferred)
  try {
    if (options.isOver()) return null
    const svg = (options.cache && svgCache.get(source)) || (await renderMermaid(source))
    if (options.cache) svgCache.set(source, svg)
    return svg
  } catch (error) {
    throw new DiagramError('syntax', (error as Error | undefined)?.message || 'Diagram syntax error')
  } finally {
    endTurn()
  }
}
