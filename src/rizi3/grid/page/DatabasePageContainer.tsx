import { type CSSProperties, type ReactNode, type Ref, useRef } from 'react'
import { type PageWidth, useLayoutStore } from '../../shell/layoutStore.ts'
import { useLayoutReports, useMeasuredLayout } from '../../tools/outline/measuredLayout.ts'

/** The text widths of memos, in px. */
const WIDTHS: Record<PageWidth, string> = { standard: '760px', wide: '1040px', full: '100%' }
const PADDING = 80

interface DatabasePageContainerProps {
  children: ReactNode
  contentRef?: Ref<HTMLDivElement>
  style?: CSSProperties
  editable?: boolean
  embedded: boolean
  scene?: string
}

/** The column of a database page: as wide as a memo's text where a host frames the page like one. */
export function DatabasePageContainer(props: DatabasePageContainerProps) {
  const { children, contentRef, style, editable = false, embedded, scene } = props
  const outer = useRef<HTMLDivElement>(null)
  const isWeb = embedded && scene === 'web'
  const pageWidth = useLayoutStore(state => state.pageWidth)
  const layout = useMeasuredLayout(outer, isWeb, editable)
  useLayoutReports(layout, isWeb)
  const { paddingLeft = PADDING, paddingRight = PADDING } = layout ?? {}
  const column: CSSProperties = isWeb
    ? {
        maxWidth: `calc(${WIDTHS[pageWidth]} + ${paddingLeft + paddingRight}px)`,
        padding: `0 ${paddingRight}px 0 ${paddingLeft}px`,
        boxSizing: 'border-box',
        margin: '0 auto',
      }
    : embedded
      ? {}
      : { maxWidth: 'max(720px, 75vw)', margin: '0 auto' }
  const content = (
    <div ref={contentRef} style={{ ...column, ...style }}>
      {children}
    </div>
  )
  return isWeb ? (
    <div ref={outer} className="database-page-frame">
      {content}
    </div>
  ) : (
    content
  )
}
