import { ImageDown, Locate, X, ZoomIn, ZoomOut } from 'lucide-react'
import { type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslate } from '../../../shell/i18n.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import { DiagramSvgView } from '../picture/DiagramSvgView.tsx'
import { downloadDiagramImage, measureFittedSvgSize } from '../picture/diagramImage.ts'
import viewerStyles from './DiagramFullscreenViewer.css?inline'
import { useTopLayerPortal } from './useTopLayerPortal.ts'
import { fitScale, type Place, type Point, STEP, zoomTo } from './zoom.ts'

addStyles(viewerStyles)

const PADDING = 40
const MIDDLE: Point = { x: 0, y: 0 }

interface DiagramFullscreenViewerProps {
  svg: string
  /** How wide the diagram stood in its card. */
  cardWidth?: number
  onClose(): void
}

/** A diagram over the whole window, to be moved and zoomed. */
export default function DiagramFullscreenViewer({ svg, cardWidth, onClose }: DiagramFullscreenViewerProps) {
  const translate = useTranslate()
  const container = useTopLayerPortal()
  const stage = useRef<HTMLDivElement>(null)
  const picture = useRef<HTMLDivElement>(null)
  const exit = useRef<HTMLButtonElement>(null)
  const [fit, setFit] = useState(1)
  const [place, setPlace] = useState<Place>({ scale: 1, offset: MIDDLE })
  const drag = useRef<{ start: Point; offset: Point }>(undefined)
  const [isDragging, setDragging] = useState(false)

  useEffect(() => {
    const size = measureFittedSvgSize(picture.current?.querySelector('svg'))
    const room = stage.current!.getBoundingClientRect()
    if (!size) return
    const inner = { width: room.width - 2 * PADDING, height: room.height - 2 * PADDING }
    const scale = fitScale(size, inner, cardWidth)
    setFit(scale)
    setPlace({ scale, offset: MIDDLE })
    exit.current?.focus()
  }, [cardWidth])

  const zoom = (steps: number, point = MIDDLE) =>
    setPlace(now => zoomTo(now, now.scale + steps * STEP * fit, fit, point))

  const latest = useRef({ zoom, onClose })
  latest.current = { zoom, onClose }
  useLayoutEffect(() => {
    const ends = new AbortController()
    const { signal } = ends
    const element = stage.current!
    // React listens to the wheel passively.
    element.addEventListener(
      'wheel',
      event => {
        event.preventDefault()
        const { left, top, width, height } = element.getBoundingClientRect()
        const point = { x: event.clientX - left - width / 2, y: event.clientY - top - height / 2 }
        latest.current.zoom(-Math.sign(event.deltaY), point)
      },
      { passive: false, signal },
    )
    const press = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.preventDefault()
      event.stopPropagation()
      latest.current.onClose()
    }
    for (const page of new Set([container.ownerDocument, document]))
      page.addEventListener('keydown', press, { capture: true, signal })
    return () => ends.abort()
  }, [container])

  const endDrag = () => {
    drag.current = undefined
    setDragging(false)
  }
  const move = ({ clientX, clientY }: PointerEvent) => {
    if (!drag.current) return
    const { start, offset } = drag.current
    const moved = { x: offset.x + clientX - start.x, y: offset.y + clientY - start.y }
    setPlace(({ scale }) => ({ scale, offset: moved }))
  }

  const { scale, offset } = place
  const button = (icon: typeof X, label: string, act: () => void) => (
    <button type="button" aria-label={label} title={label} onClick={act}>
      <Icon icon={icon} />
    </button>
  )
  return createPortal(
    <div
      className="diagram-viewer"
      role="dialog"
      aria-modal
      aria-label={translate('common.fullscreen.label')}
    >
      <header>
        <button ref={exit} type="button" onClick={onClose}>
          <Icon icon={X} />
          {translate('common.exit.label')}
        </button>
        <button
          type="button"
          onClick={() => {
            const drawing = picture.current?.querySelector('svg')
            if (drawing) void downloadDiagramImage(drawing, { fallbackScale: scale })
          }}
        >
          <Icon icon={ImageDown} />
          {translate('group.export.photo.label.export')}
        </button>
      </header>
      <div
        ref={stage}
        className={`diagram-viewer-stage ${isDragging ? 'is-dragging' : ''}`}
        onPointerDown={event => {
          if (event.button !== 0 || (event.target as Element).closest('a')) return
          event.currentTarget.setPointerCapture(event.pointerId)
          drag.current = { start: { x: event.clientX, y: event.clientY }, offset }
          setDragging(true)
        }}
        onPointerMove={move}
        onPointerUp={endDrag}
        onPointerCancel={endDrag}
      >
        <DiagramSvgView
          ref={picture}
          svg={svg}
          fit="natural"
          style={{ transform: `translate(${offset.x}px, ${offset.y}px) scale(${scale})` }}
        />
      </div>
      <div className="diagram-viewer-zoom">
        {button(ZoomOut, 'Zoom out', () => zoom(-1))}
        <output>{Math.round((scale / fit) * 100)}%</output>
        {button(ZoomIn, 'Zoom in', () => zoom(1))}
        {button(Locate, 'Back to center', () => setPlace(now => ({ ...now, offset: MIDDLE })))}
      </div>
    </div>,
    container,
  )
}
