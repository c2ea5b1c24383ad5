import { Component, type ErrorInfo, type ReactNode } from 'react'
import { getHostProps } from '../shell/config/hostConfiguration.ts'
import { useEditorStore } from '../shell/editorStore.ts'
import { useTranslate } from '../shell/i18n.ts'
import { MissingFileError } from '../shell/retryImport.ts'
import { reportTelemetry } from '../shell/services/telemetry.ts'
import errorStyles from './ErrorBoundary.css?inline'
import { addStyles } from './styleRoot.ts'

addStyles(errorStyles)

interface ErrorBoundaryProps {
  children: ReactNode
  /** Shown after a failure, in place of a plain message. Null shows nothing. */
  fallback?: ReactNode
  /** When it changes, the children get another try. */
  resetKey?: unknown
  /** Names the failure in reports. With it, the failure counts as degraded, and as one report for each memo. */
  reportType?: string
}

interface ErrorBoundaryState {
  hasError: boolean
  error: unknown
}

const NO_ERROR: ErrorBoundaryState = { hasError: false, error: null }
const LONGEST_STACK = 2000
const reported = new Set<string>()

/** Keeps a failure of what it surrounds from taking the rest of the page along, and reports it. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  override state = NO_ERROR

  static getDerivedStateFromError(error: unknown): ErrorBoundaryState {
    return { hasError: true, error }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    const { reportType } = this.props
    const localId = getHostProps()?.docLocalId || useEditorStore.getState().docLocalId
    if (reportType) {
      const kind = `${reportType} ${localId}`
      if (reported.has(kind)) return
      reported.add(kind)
    }
    console.error('ErrorBoundary caught:', error, componentStack)
    const { message, stack } = error instanceof Error ? error : new Error(String(error))
    reportTelemetry({
      category: 'editor',
      type: reportType ?? 'EditorSubappCrash',
      scene: 'error-boundary',
      severity: reportType ? 'degraded' : 'fatal',
      errmsg: message,
      extra: {
        stack: stack?.slice(0, LONGEST_STACK),
        componentStack: componentStack?.slice(0, LONGEST_STACK),
        localId,
        online: navigator.onLine,
      },
    })
  }

  override componentDidUpdate(before: ErrorBoundaryProps, { hasError }: ErrorBoundaryState) {
    if (hasError && before.resetKey !== this.props.resetKey) this.setState(NO_ERROR)
  }

  override render() {
    const { children, fallback = <Apology error={this.state.error} /> } = this.props
    return this.state.hasError ? fallback : children
  }
}

function Apology({ error }: { error: unknown }) {
  const translate = useTranslate()
  return (
    <div className="richkit-apology" role="alert">
      {translate(error instanceof MissingFileError ? 'common.error.reload' : 'common.error.try.later')}
    </div>
  )
}
