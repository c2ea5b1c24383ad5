import { CircleAlert, CloudOff, type LucideIcon, MicOff, Sparkles, TriangleAlert, X } from 'lucide-react'
import { type TextKey, useTranslate } from '../../shell/i18n.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { isUnderWay, type RecordingNoticeKind } from '../status.ts'
import type { CardPhase } from './cardState.ts'
import type { RecordingView } from './control.ts'
import type { SummaryView } from './summary.ts'

const NOTICES: Record<RecordingNoticeKind, TextKey> = {
  SILENCE_PAUSED: 'memo.meeting.notice.silence',
  NO_SPEECH_PAUSED: 'memo.meeting.notice.no.speech',
  PAUSE_TIMEOUT: 'memo.meeting.notice.silence',
  MEETING_TIMEOUT: 'memo.meeting.notice.silence',
  MIC_INTERRUPTED: 'memo.meeting.notice.mic.interrupted',
  MIC_DISCONNECTED: 'memo.meeting.notice.mic.disconnected',
  CROSS_CARD_RECORDING: 'memo.meeting.notice.cross.card',
  CROSS_TAB_RECORDING: 'memo.meeting.notice.cross.tab',
  HTTPS_REQUIRED: 'memo.meeting.notice.https',
  MIC_UNAVAILABLE: 'memo.meeting.notice.mic.unavailable',
  MIC_PERMISSION_DENIED: 'memo.meeting.notice.mic.denied',
  MIC_PERMISSION_ERROR: 'memo.meeting.notice.mic.error',
  NO_RECORDING_DATA: 'memo.meeting.recording.data.missing',
}

interface CardStripProps {
  phase: CardPhase
  isWritten: boolean
  /** A summary is on its way. */
  isAwaited: boolean
  recording: RecordingView | null
  summary: SummaryView | null
  canRetry: boolean
  onRetry(): void
  /** Takes away what no button here can mend. */
  onDismiss(): void
}

/** The trouble of the card, with what is safe and the one button that helps. What mends itself is quiet. */
export function CardStrip(props: CardStripProps) {
  const { phase, isWritten, isAwaited, recording, summary, canRetry, onRetry, onDismiss } = props
  const translate = useTranslate()
  const retry = (key: TextKey) =>
    canRetry && (
      <Button data-size="small" onClick={onRetry}>
        {translate(key)}
      </Button>
    )
  const close = (
    <IconButton icon={X} label={translate('common.close.label')} data-size="small" onClick={onDismiss} />
  )
  if (recording?.notice) {
    const isMicrophone = recording.notice.startsWith('MIC_')
    return (
      <Strip icon={isMicrophone ? MicOff : CircleAlert} isTrouble text={translate(NOTICES[recording.notice])}>
        {!isUnderWay(recording.status) && close}
      </Strip>
    )
  }
  if (recording?.isConnectionLost)
    return <Strip icon={CloudOff} text={translate('memo.meeting.connection.lost')} />
  if (summary?.error)
    return (
      <Strip icon={TriangleAlert} isTrouble text={summary.error}>
        {summary.isFinal ? close : retry('common.retry.label')}
      </Strip>
    )
  // Elsewhere the place of the summary says so.
  if (isAwaited && (isWritten || phase === 'interrupted'))
    return <Strip icon={Sparkles} text={translate('memo.meeting.summary.writing')} />
  if (phase === 'interrupted' || (phase === 'broken' && !isWritten && !isAwaited))
    return (
      <Strip icon={TriangleAlert} isTrouble text={translate('memo.meeting.broken.off')}>
        {retry('memo.meeting.write.summary')}
      </Strip>
    )
  return null
}

function Strip({
  icon,
  text,
  isTrouble = false,
  children,
}: {
  icon: LucideIcon
  text: string
  isTrouble?: boolean
  children?: React.ReactNode
}) {
  return (
    <div className={`meeting-strip ${isTrouble ? 'is-trouble' : ''}`} role={isTrouble ? 'alert' : 'status'}>
      <Icon icon={icon} />
      <p>{text}</p>
      {children}
    </div>
  )
}
