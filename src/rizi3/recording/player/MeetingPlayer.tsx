import { AudioLines, Pause, Play, VolumeX } from 'lucide-react'
import { useEffect, useRef, useSyncExternalStore } from 'react'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { showHostToast, ToastType } from '../../shell/services/hostToast.ts'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { formatDuration } from '../card/time.ts'
import { PlaybackProgressBars } from '../card/waveforms.tsx'
import { emitRecordingDiagnostic } from '../diagnostics.ts'
import type { MeetingAudioFile } from './audioFiles.ts'
import playerStyles from './MeetingPlayer.css?inline'
import {
  followAppPlayback,
  getMeetingPlayback,
  PlaybackStatus,
  pauseMeetingPlayback,
  playMeetingAudio,
  replaceMeetingAudioUrl,
  seekMeetingPlayback,
  stopMeetingPlayback,
  subscribeMeetingPlayback,
} from './meetingPlayer.ts'
import { getUnsupportedUrls, probeRecording, subscribeUnsupportedUrls } from './probeAudio.ts'

addStyles(playerStyles, 'blocks')

interface MeetingPlayerProps {
  cardId: string
  files: readonly MeetingAudioFile[]
  /** While another tab is read, the sound goes on. */
  isHidden: boolean
}

/** Plays the recordings of a card, one at a time. */
export function MeetingPlayer({ cardId, files, isHidden }: MeetingPlayerProps) {
  const translate = useTranslate()
  const current = useSyncExternalStore(subscribeMeetingPlayback, getMeetingPlayback)
  const playback = current?.cardId === cardId ? current : null
  const unsupported = useSyncExternalStore(subscribeUnsupportedUrls, getUnsupportedUrls)
  const playable = files.filter(({ url }) => !unsupported.has(url))
  /** The last recording that was played, and where it stood in the list. */
  const last = useRef({ url: '', index: -1 })
  if (playback && playback.url !== last.current.url)
    last.current = { url: playback.url, index: files.findIndex(({ url }) => url === playback.url) }
  const file = playable.find(({ url }) => url === last.current.url) ?? playable[0]

  useEffect(() => {
    // The native app has a player of its own.
    if (isHidden || Platform.isApp()) return
    for (const [index, { url, local }] of files.entries())
      if (!local) void probeRecording(cardId, url, { segmentIndex: index + 1, segmentCount: files.length })
  }, [cardId, files, isHidden])
  const latest = useRef(files)
  useEffect(() => {
    const before = latest.current
    latest.current = files
    const uploaded = (list: typeof files) => list.filter(({ local }) => !local).length
    if (before.some(({ local }) => local) && uploaded(files) > uploaded(before))
      emitRecordingDiagnostic('audio_source_changed', cardId, {
        source: 'opfs',
        result: 'remote_available',
        trigger: getMeetingPlayback()?.cardId === cardId ? 'during_playback' : 'idle',
      })
    // What was uploaded while it is played stands at the same place of the list.
    const { url, index } = last.current
    if (!files.some(each => each.url === url) && files[index])
      replaceMeetingAudioUrl(cardId, url, files[index].url)
  }, [cardId, files])
  useEffect(() => (Platform.isApp() ? followAppPlayback(cardId, () => latest.current) : undefined), [cardId])
  const isDeactivated = useHostProps()?._deactivated === true
  useEffect(() => {
    if (isDeactivated) stopMeetingPlayback(cardId)
    return () => stopMeetingPlayback(cardId)
  }, [cardId, isDeactivated])

  const isPlaying = playback !== null && playback.playStatus !== PlaybackStatus.PAUSED
  const { currentTime = 0, duration = 0 } = playback ?? {}
  const play = (chosen: MeetingAudioFile | undefined) => {
    if (chosen && !unsupported.has(chosen.url)) void playMeetingAudio(cardId, chosen, files)
    else showHostToast(translate('memo.meeting.play.unsupported'), ToastType.ERROR)
  }
  return (
    <div className="meeting-player" hidden={isHidden}>
      <div className="meeting-player-controls">
        <IconButton
          icon={isPlaying ? Pause : Play}
          label={translate(isPlaying ? 'memo.meeting.pause' : 'memo.meeting.tab.play')}
          className="meeting-round"
          onClick={() => (isPlaying ? pauseMeetingPlayback() : play(file))}
        />
        <time>{formatDuration(currentTime)}</time>
        <div className="meeting-player-progress">
          <PlaybackProgressBars progress={duration ? currentTime / duration : 0} />
          <input
            type="range"
            min={0}
            max={duration || 1}
            step={1}
            // React sets it back after the event `input`. The browser rounds a fraction, which React takes for a choice at `change`.
            value={Math.floor(currentTime)}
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
          {files.map((each, index) => {
            const isSupported = !unsupported.has(each.url)
            return (
              <li key={each.url}>
                <button
                  type="button"
                  aria-current={each === file}
                  aria-disabled={!isSupported}
                  title={isSupported ? undefined : translate('memo.meeting.play.unsupported')}
                  onClick={() => play(each)}
                >
                  <Icon icon={isSupported ? (each === file ? AudioLines : Play) : VolumeX} size={16} />
                  {translate('memo.meeting.recording.item', { index: index + 1 })}
                </button>
              </li>
            )
          })}
        </ul>
      )}
    </div>
  )
}
