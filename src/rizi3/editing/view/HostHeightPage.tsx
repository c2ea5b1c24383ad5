import {
  type ComponentProps,
  type CSSProperties,
  type ReactNode,
  useCallback,
  useEffect,
  useRef,
  useState,
} from 'react'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { Platform } from '../../shell/platform.ts'
import { measureContentHeight } from './measureContentHeight.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** How high the content of the page is, in px, for an app that sizes its view after it. */
    'editor.content.height': { height: number }
  }
}

/** How long a burst of changes waits for one report, in ms. */
const DEBOUNCE = 50
/** When a height that seems unchanged is measured once more, in ms. */
const RECHECK = 200

/** Tells the native app the height of the content, unless it knows. Returns the reported height. */
export function reportContentHeight(
  element: HTMLElement,
  last: number | undefined,
  height = measureContentHeight(element),
): number | undefined {
  if (height === last) return undefined
  hostBus.emit('editor.content.height', { height })
  return height
}

/** Keeps the native app told of the height of `contentRef`. Elsewhere it reports nothing. */
export function useHostHeightReport(deps: readonly unknown[]) {
  const contentRef = useRef<HTMLDivElement>(null)
  const [minHeight, setMinHeight] = useState(0)
  const state = useRef<{ last?: number; minHeight?: number; recheck?: ReturnType<typeof setTimeout> }>({})

  const report = useCallback(() => {
    const element = contentRef.current
    if (!element || !Platform.isApp()) return
    const height = measureContentHeight(element)
    const now = state.current
    const send = (measured: number) => {
      now.last = reportContentHeight(element, now.last, measured) ?? now.last
    }
    if (now.minHeight === minHeight && height === now.last) {
      now.recheck ??= setTimeout(() => {
        now.recheck = undefined
        if (element.isConnected) send(measureContentHeight(element))
      }, RECHECK)
      return
    }
    clearTimeout(now.recheck)
    now.recheck = undefined
    now.minHeight = minHeight
    send(height)
  }, [minHeight])

  useEffect(() => {
    const observer = new ResizeObserver(report)
    observer.observe(contentRef.current!)
    return () => observer.disconnect()
  }, [report])
  useEffect(report, [report, ...deps])
  useEffect(
    () =>
      hostBus.on('editor.content.minHeight', ({ minHeight }) => {
        if (typeof minHeight === 'number' && minHeight > 0) setMinHeight(minHeight)
      }),
    [],
  )
  useEffect(() => () => clearTimeout(state.current.recheck), [])
  return { contentRef, minHeight, report }
}

interface HeightReports {
  /** Reports after a short while; each call restarts it. */
  scheduleReport(): void
  report(): void
  minHeight: number
}

interface HostHeightPageProps extends Omit<ComponentProps<'div'>, 'children'> {
  /** What else changes the height. */
  deps?: readonly unknown[]
  children: ReactNode | ((reports: HeightReports) => ReactNode)
}

/** A page of its own in the native app, which makes its view as high as the page. */
export function HostHeightPage({ deps = [], children, style, ...props }: HostHeightPageProps) {
  const { contentRef, minHeight, report } = useHostHeightReport(deps)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const scheduleReport = () => {
    clearTimeout(timer.current)
    timer.current = setTimeout(report, DEBOUNCE)
  }
  const withMinHeight: CSSProperties = minHeight ? { ...style, minHeight } : { ...style }
  return (
    <div ref={contentRef} style={withMinHeight} {...props}>
      {typeof children === 'function' ? children({ scheduleReport, report, minHeight }) : children}
    </div>
  )
}
