import { AudioLines, Pause, Play } from 'lucide-react'
import { useEffect, useRef, useSyncExternalStore } from 'react'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { formatDuration } from '../card/time.ts'
import { PlaybackProgressBars } from '../card/waveforms.tsx'
import type { MeetingAudioFile } from './audioFiles.ts'
import playerStyles from './MeetingPlayer.css?inline'
import {
  getMeetingPlayback,
  PlaybackStatus,
  pauseMeetingPlayback,
  playMeetingAudio,
  replaceMeetingAudioUrl,
  seekMeetingPlayback,
  stopMeetingPlayback,
  subscribeMeetingPlayback,
} from './meetingPlayer.ts'

addStyles(playerStyles, 'blocks')

/** Plays the recordings of a card, one at a time. */
export function MeetingPlayer({ cardId, files }: { cardId: string; files: readonly MeetingAudioFile[] }) {
  const translate = useTranslate()
  const current = useSyncExternalStore(subscribeMeetingPlayback, getMeetingPlayback)
  const playback = current?.cardId === cardId ? current : null
  const lastUrl = useRef('')
  if (playback) lastUrl.current = playback.url
  const file = files.find(({ url }) => url === lastUrl.current) ?? files[0]

  // What was uploaded while it plays stands at the same place of the list.
  const before = useRef(files)
  useEffect(() => {
    const index = before.current.findIndex(({ url }) => url === lastUrl.current)
    const isGone = index >= 0 && !files.some(({ url }) => url === lastUrl.current)
    if (isGone && files[index]) replaceMeetingAudioUrl(cardId, lastUrl.current, files[index].url)
    before.current = files
  }, [cardId, files])
  const isDeactivated = useHostProps()?._deactivated === true
  useEffect(() => {
    if (isDeactivated) stopMeetingPlayback(cardId)
    return () => stopMeetingPlayback(cardId)
  }, [cardId, isDeactivated])

  const isPlaying = playback !== null && playback.playStatus !== PlaybackStatus.PAUSED
  const { currentTime = 0, duration = 0 } = playback ?? {}
  return (
    <div className="meeting-player">
      <div className="meeting-player-controls">
        <IconButton
          icon={isPlaying ? Pause : Play}
          label={translate(isPlaying ? 'memo.meeting.pause' : 'memo.meeting.tab.play')}
          className="meeting-round"
          onClick={() => (isPlaying ? pauseMeetingPlayback() : void playMeetingAudio(cardId, file, files))}
        />
        <time>{formatDuration(currentTime)}</time>
        <div className="meeting-player-progress">
          <PlaybackProgressBars progress={duration ? currentTime / duration : 0} />
          <input
            type="range"
            min={0}
            max={duration || 1}
            step={1}
            value={currentTime}
            disabled={!duration}
            aria-label={translate('memo.meeting.play.position')}
            aria-valuetext={formatDuration(currentTime)}
            onChange={event => seekMeetingPlayback(Number(event.target.value))}
          />
        </div>
        {duration > 0 && <time>{formatDuration(duration)}</time>}
      </div>
      {files.length > 1 && (
        <ul>
          {files.map(({ url }, index) => (
            <li key={url}>
              <button
                type="button"
                aria-current={url === file.url}
                onClick={() => void playMeetingAudio(cardId, files[index], files)}
              >
                <Icon icon={url === file.url ? AudioLines : Play} size={16} />
                {translate('memo.meeting.recording.item', { index: index + 1 })}
              </button>
            </li>
          ))}
        </ul>
      )}
    </div>
  )
}
