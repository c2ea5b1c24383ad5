import { LoaderCircle, Pause, Play } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslate } from '../../shell/i18n.ts'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { isSafeAudioUrl } from '../player/audioFiles.ts'
import { fetchWaveformPeaks } from './waveformPeaks.ts'

const BARS = 21
/** A sample can be played long before its waveform is there. */
const MOST_LOADING = 2000
const FLAT: readonly number[] = new Array(BARS).fill(0)

interface SpeakerClipPlayerProps {
  url: string
  durationMs?: number
  /** Only one sample plays at a time. */
  isActive: boolean
  onPlay(): void
}

/** Plays the sample of a voice. One that can't be played is not shown. */
export function SpeakerClipPlayer({ url, durationMs, isActive, onPlay }: SpeakerClipPlayerProps) {
  const translate = useTranslate()
  const audio = useRef<HTMLAudioElement>(null)
  const [isPlaying, setPlaying] = useState(false)
  const [position, setPosition] = useState(0)
  const [measured, setMeasured] = useState(0)
  const [hasFailed, setFailed] = useState(false)
  const [bars, setBars] = useState(FLAT)
  const [isLoading, setLoading] = useState(false)
  const isDragging = useRef(false)
  const duration = measured || (durationMs ?? 0) / 1000
  const length = (durationMs ?? 0) / 1000 || measured

  useEffect(() => {
    let isCurrent = true
    const endLoading = () => setLoading(false)
    const timer = setTimeout(endLoading, MOST_LOADING)
    setLoading(true)
    void fetchWaveformPeaks(url, BARS).then(peaks => {
      if (!isCurrent) return
      setBars(peaks ?? FLAT)
      endLoading()
    })
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [url])
  useEffect(() => {
    if (!isActive) audio.current?.pause()
  }, [isActive])
  if (hasFailed || !isSafeAudioUrl(url)) return null

  const toggle = () => {
    if (isPlaying) return audio.current!.pause()
    onPlay()
    audio.current!.play().catch(() => {})
  }
  const seek = () => {
    isDragging.current = false
    audio.current!.currentTime = position
  }
  const played = duration ? position / duration : 0
  return (
    <div className="meeting-clip">
      <IconButton
        icon={isPlaying ? Pause : isLoading ? LoaderCircle : Play}
        aria-busy={isLoading && !isPlaying}
        label={translate(isPlaying ? 'memo.meeting.pause' : 'memo.meeting.tab.play')}
        data-size="small"
        onClick={toggle}
      />
      <div className="meeting-clip-wave">
        {bars.map((level, bar) => (
          <span
            // biome-ignore lint/suspicious/noArrayIndexKey: the bars never move
            key={bar}
            className={(bar + 0.5) / BARS <= played ? 'is-played' : undefined}
            style={{ height: 2 + level * 18 }}
          />
        ))}
        <input
          type="range"
          min={0}
          max={duration || 1}
          step={0.1}
          value={position}
          disabled={!duration}
          aria-label={translate('memo.meeting.play.position')}
          onChange={event => {
            isDragging.current = true
            setPosition(Number(event.target.value))
          }}
          onPointerUp={seek}
          onPointerCancel={seek}
          onKeyUp={seek}
        />
      </div>
      {length > 0 && <small>{`${Math.ceil(length)} s`}</small>}
      {/* biome-ignore lint/a11y/useMediaCaption: a few seconds of a voice, to know it by */}
      <audio
        ref={audio}
        src={url}
        preload="metadata"
        onLoadedMetadata={({ currentTarget }) =>
          setMeasured(Number.isFinite(currentTarget.duration) ? currentTarget.duration : 0)
        }
        onTimeUpdate={({ currentTarget }) => isDragging.current || setPosition(currentTarget.currentTime)}
        onPlay={() => setPlaying(true)}
        onPause={() => setPlaying(false)}
        onEnded={() => setPosition(0)}
        onError={() => setFailed(true)}
      />
    </div>
  )
}
