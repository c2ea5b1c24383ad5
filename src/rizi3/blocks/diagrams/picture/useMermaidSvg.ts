import { useEffect, useRef, useState } from 'react'
import { type DiagramError, type DiagramErrorKind, drawDiagram, svgCache } from './diagramPictures.ts'

export interface MermaidPicture {
  /** The source that was asked for. */
  src: string
  /** Empty while there is no picture. */
  svg: string
  /** The source that the picture shows. */
  svgSrc: string
  errorMsg: string
  errorKind: DiagramErrorKind
}

interface PictureOptions {
  cache?: boolean
  /** The last picture stays while the next one is drawn, and beside an error. */
  keepPrevious?: boolean
  /** How long an error waits beside a picture, in ms: a source is often broken while somebody writes. */
  errorDelayMs?: number
  /** Nothing is drawn for now. */
  deferred?: boolean
  /** Whether this picture comes before others that wait. */
  isPreferred?(): boolean
}

const NO_ERROR = { errorMsg: '', errorKind: '' } as const

/** The picture of a Mermaid source. */
export function useMermaidSvg(
  source: string,
  {
    cache = true,
    keepPrevious = false,
    errorDelayMs = 0,
    deferred = false,
    isPreferred,
  }: PictureOptions = {},
): MermaidPicture {
  const [state, setState] = useState<MermaidPicture>(() => pictureFor(source, undefined, cache, keepPrevious))
  const shown = state.src === source ? state : pictureFor(source, state, cache, keepPrevious)
  if (shown !== state) setState(shown)
  const latest = useRef({ isPreferred, shown })
  latest.current = { isPreferred, shown }

  useEffect(() => {
    if (!source || deferred || latest.current.shown.svgSrc === source) return undefined
    let isOver = false
    let timer: ReturnType<typeof setTimeout> | undefined
    const fail = ({ message, kind }: DiagramError) => {
      const report = () =>
        setState(({ svg, svgSrc }) => ({
          src: source,
          ...(keepPrevious ? { svg, svgSrc } : { svg: '', svgSrc: '' }),
          errorMsg: message,
          errorKind: kind,
        }))
      if (keepPrevious && latest.current.shown.svg && errorDelayMs > 0)
        timer = setTimeout(report, errorDelayMs)
      else report()
    }
    drawDiagram(source, {
      cache,
      isPreferred: () => latest.current.isPreferred?.() ?? false,
      isOver: () => isOver,
    }).then(
      svg => {
        if (svg && !isOver) setState({ src: source, svg, svgSrc: source, ...NO_ERROR })
      },
      error => {
        if (!isOver) fail(error)
      },
    )
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [source, cache, keepPrevious, errorDelayMs, deferred])

  return shown
}

function pictureFor(
  src: string,
  before: MermaidPicture | undefined,
  isCached: boolean,
  keepPrevious: boolean,
): MermaidPicture {
  const none = { src, svg: '', svgSrc: '', ...NO_ERROR }
  if (!src) return none
  if (before?.svgSrc === src) return { ...before, src, ...NO_ERROR }
  const svg = isCached && svgCache.get(src)
  if (svg) return { src, svg, svgSrc: src, ...NO_ERROR }
  return keepPrevious && before ? { ...before, src } : none
}
