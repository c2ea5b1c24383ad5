import { AudioLines, Ellipsis, Mic, Pause, Square } from 'lucide-react'
import { type ReactNode, useEffect, useRef } from 'react'
import { i18n, useTranslate } from '../../shell/i18n.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { Menu } from '../../ui/menu/Menu.tsx'
import { MenuContent } from '../../ui/menu/MenuContent.tsx'
import type { MeetingCardAttributes } from '../block/attributes.ts'
import { SETTINGS } from '../settings.ts'
import { isUnderWay } from '../status.ts'
import type { CardPhase } from './cardState.ts'
import type { MeetingCardControl } from './control.ts'
import { formatDuration, formatTimeRange } from './time.ts'
import { useEverySecond } from './useMeetingCard.ts'
import { LiveWaveform, SimulatedWaveform } from './waveforms.tsx'

interface CardHeaderProps {
  attributes: MeetingCardAttributes
  phase: CardPhase
  control: MeetingCardControl | null
  /** Whether this page may record on the card. */
  canRecord: boolean
  onStart(): void
  isStarting?: boolean
  /** The entries of the menu, if there are any. */
  menu: ReactNode
  children?: ReactNode
}

/** What is going on, and what one can do about it. It has the same height in all phases. */
export function CardHeader(props: CardHeaderProps) {
  const { attributes, phase, control, canRecord, onStart, isStarting, menu, children } = props
  const translate = useTranslate()
  const own = control && isUnderWay(control.recording?.status) ? control : null
  const actions = useRef<HTMLDivElement>(null)
  const isPressedByKey = useRef(false)
  // The button that a key has pressed goes with its phase, and the focus with it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new phase brings other buttons
  useEffect(() => {
    const next = '[data-style="primary"]:enabled, .meeting-round:enabled'
    if (isPressedByKey.current && document.activeElement === document.body)
      actions.current!.querySelector<HTMLElement>(next)?.focus()
    isPressedByKey.current = false
  }, [phase])
  const isLive = phase === 'recording' || phase === 'paused'
  const isRecorderGone =
    phase === 'interrupted' &&
    canRecord &&
    Date.now() - (attributes.recordStartTime ?? 0) > SETTINGS.recorderGoneAfter
  return (
    <header className="meeting-header">
      {isLive ? (
        <RunningTime phase={phase} attributes={attributes} recording={own?.recording ?? null} />
      ) : (
        <div className="meeting-title">
          <Icon icon={AudioLines} />
          <div>
            <strong>{translate('memo.meeting.note')}</strong>
            <time>
              {formatTimeRange(attributes.recordStartTime, attributes.recordEndTime, i18n.language)}
            </time>
          </div>
        </div>
      )}
      <div
        ref={actions}
        className="meeting-actions"
        data-card-content=""
        data-export-exclude=""
        onClickCapture={({ detail }) => {
          isPressedByKey.current = detail === 0
        }}
      >
        {children}
        {menu && (
          <Menu
            trigger={<IconButton icon={Ellipsis} label={translate('memo.meeting.more')} />}
            placement="bottom-end"
          >
            <MenuContent>{menu}</MenuContent>
          </Menu>
        )}
        {!isLive && canRecord && (phase === 'new' || phase === 'broken') && (
          <Button data-style="primary" disabled={isStarting} onClick={onStart}>
            <Icon icon={Mic} />
            {translate(phase === 'broken' ? 'memo.meeting.continue' : 'memo.meeting.start')}
          </Button>
        )}
        {own && phase === 'recording' && (
          <IconButton
            icon={Pause}
            label={translate('memo.meeting.pause')}
            className="meeting-round"
            onClick={() => own.handlePause()}
          />
        )}
        {own && phase === 'paused' && (
          <Button
            data-style="primary"
            className="meeting-continue"
            disabled={isStarting}
            onClick={() => void own.handleResume()}
          >
            <Icon icon={Mic} />
            {translate('memo.meeting.continue')}
          </Button>
        )}
        {(own || isRecorderGone) && (
          <IconButton
            icon={Square}
            label={translate('memo.meeting.stop')}
            className="meeting-round is-stop"
            onClick={() => void (own ? own.handleStop() : control?.endForAbsent())}
          />
        )}
      </div>
    </header>
  )
}

interface RunningTimeProps extends Pick<CardHeaderProps, 'phase' | 'attributes'> {
  /** Null when somebody else records: only the recorder knows how long the pauses were. */
  recording: MeetingCardControl['recording']
}

function RunningTime({ phase, attributes, recording }: RunningTimeProps) {
  const translate = useTranslate()
  const isPaused = phase === 'paused'
  const seconds = useEverySecond(() => recording?.duration ?? 0, recording !== null && !isPaused)
  const state = translate(isPaused ? 'memo.meeting.state.paused' : 'memo.meeting.state.recording')
  const analyser = recording?.analyser ?? null
  return (
    <div className="meeting-running">
      <span className={`meeting-dot ${isPaused ? 'is-paused' : ''}`} role="img" aria-label={state} />
      {recording ? (
        <time role="timer">{formatDuration(seconds)}</time>
      ) : (
        <time>{formatTimeRange(attributes.recordStartTime, null, i18n.language)}</time>
      )}
      {analyser ? (
        <LiveWaveform analyser={analyser} isPaused={isPaused} />
      ) : (
        <SimulatedWaveform isPaused={isPaused} />
      )}
    </div>
  )
}
