import type { TiptapEditorHTMLElement } from '@tiptap/core'
import { CloudOff, Copy, Download, FileUp, RotateCcw, Sparkles, UsersRound } from 'lucide-react'
import { type RefObject, useEffect, useMemo, useRef, useState } from 'react'
import { BindCardTapAndPress } from '../../blocks/cards/CardShield.tsx'
import { useNodeCardMenuHost } from '../../blocks/cards/cardMenuHooks.ts'
import { isAiAvailable, isFeatureEnabled } from '../../shell/config/features.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { mayEditNow } from '../../shell/editRight.ts'
import { i18n, type TextKey, useTranslate } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { showHostToast, ToastType } from '../../shell/services/hostToast.ts'
import { BusyIndicator } from '../../ui/controls/BusyIndicator.tsx'
import { Button } from '../../ui/controls/Button.tsx'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { keepFocus } from '../../ui/controls/keepFocus.ts'
import { Icon } from '../../ui/Icon.tsx'
import { MenuEntry } from '../../ui/menu/MenuEntry.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import type { MeetingCardAttributes } from '../block/attributes.ts'
import type { CardViewProps } from '../block/sharedCardNodeView.ts'
import { useMeetingAudioFiles } from '../player/audioFiles.ts'
import { MeetingPlayer } from '../player/MeetingPlayer.tsx'
import { saveRecordings } from '../player/saveRecordings.ts'
import { SETTINGS } from '../settings.ts'
import { assignTranscriptSpeaker, finishSpeakerMatching } from '../speakers/assignSpeakers.ts'
import { SpeakerMatchingModal } from '../speakers/SpeakerMatchingModal.tsx'
import { knownSpeakers } from '../speakers/speakers.ts'
import { usePersonDirectory } from '../speakers/usePersonDirectory.ts'
import { defaultTranscriptLanguage } from '../transcript/languages.ts'
import type { TranscriptMessage } from '../transcript/messages.ts'
import { CardHeader } from './CardHeader.tsx'
import { CardStrip } from './CardStrip.tsx'
import { CardText } from './CardText.tsx'
import { ConsentMarquee } from './ConsentMarquee.tsx'
import { type CardPhase, cardPhase } from './cardState.ts'
import { copyRichText } from './copyRichText.ts'
import { LanguagePicker } from './LanguagePicker.tsx'
import { type Loss, LossDialog } from './LossDialog.tsx'
import cardStyles from './MeetingCard.css?inline'
import { MeetingInfoHeader, useMeetingInfo } from './MeetingInfoHeader.tsx'
import { AUDIO_FILE_ACCEPT, type SummaryView } from './summary.ts'
import { summaryDocument, toMarkdown } from './summaryDocument.ts'
import { type AssignSpeaker, TranscriptList } from './TranscriptList.tsx'
import { type TextHistory, textHistoryOf } from './textSync.ts'
import { transcriptAsText } from './transcriptCopy.ts'
import {
  useCardSentences,
  useControlView,
  useEverySecond,
  useIsInterrupted,
  useIsOffline,
  useMeetingControl,
} from './useMeetingCard.ts'

addStyles(cardStyles, 'blocks')

type Tab = 'summary' | 'transcript' | 'notes' | 'play'

const TABS: Record<Tab, TextKey> = {
  summary: 'memo.meeting.tab.summary',
  transcript: 'common.transcript.label',
  notes: 'memo.meeting.tab.notes',
  play: 'memo.meeting.tab.play',
}

/** A tab is there when it can hold something. The first one opens. */
function tabsOf(phase: CardPhase, hasSummary: boolean, hasSound: boolean): readonly Tab[] {
  if (phase === 'new' && !hasSummary) return ['notes']
  const isOver = phase === 'finished' || (hasSummary && (phase === 'new' || phase === 'broken'))
  const isUnderWay = phase === 'recording' || phase === 'paused'
  return [
    ...(isOver ? (['summary'] as const) : []),
    'transcript',
    'notes',
    ...(hasSound && !isUnderWay ? (['play'] as const) : []),
  ]
}

/** The block of a meeting: recorded, written down, summed up. */
export default function MeetingCard(props: CardViewProps & { isStatic: boolean }) {
  return (
    <BindCardTapAndPress>
      <Card {...props} />
    </BindCardTapAndPress>
  )
}

function Card({ editor, node, getPos, isStatic }: CardViewProps & { isStatic: boolean }) {
  const menuHost = useNodeCardMenuHost<HTMLElement>(editor, getPos, node.type.name, { enabled: !isStatic })
  const translate = useTranslate()
  const attributes = node.attrs as MeetingCardAttributes
  const cardId = attributes.cardId ?? ''
  const control = useMeetingControl(editor, cardId, isStatic)
  const { recording, summary } = useControlView(control)
  const sentences = useCardSentences(editor, cardId, attributes.transcriptContent)
  const isInterrupted = useIsInterrupted(editor, cardId, attributes.recordingStatus)
  const phase = cardPhase(attributes, recording, isInterrupted)
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are what it looks at
  useEffect(() => control?.followBlock(), [control, attributes.lang, attributes.recordingStatus])
  const isEditable = useEditorStore(mayEditNow) && !isStatic
  const canRecord = isEditable && control !== null && isAiAvailable() && isFeatureEnabled('enableAiMeeting')
  const info = useMeetingInfo(editor, cardId)

  const { summaryContent, summaryContentJSON, recordEndTime } = attributes
  const isWritten = Boolean(summaryContent || summaryContentJSON)
  const isAwaited = useIsSummaryAwaited(summary, isWritten ? null : recordEndTime)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the summary is what it looks at
  useEffect(() => control?.summary.handleSummary(), [control, summaryContent, summaryContentJSON])
  const sound = useMeetingAudioFiles(editor, attributes)
  const canPlay = sound.length > 0 && isFeatureEnabled('AI_MEETING_NOTE_PLAY')
  const tabs = tabsOf(phase, isWritten || isAwaited, canPlay)
  const isWriting = useRef(false)
  const [tab, setTab] = useShownTab(tabs, isWriting)
  const [notesHistory, summaryHistory] = useMemo(
    () =>
      // The service writes the summary's Markdown alone.
      ['notesContent', 'summaryContent'].map(attribute => textHistoryOf(editor, cardId, attribute)),
    [editor, cardId],
  )
  /**
   * Texts stay behind other tabs: what was written there may still have to be merged with what comes from others, or with a
   * card that was gone for a while.
   */
  const opened = useRef(new Set<Tab>(notesHistory.states.length ? ['notes'] : [])).current.add(tab)
  const body = useRef<HTMLDivElement>(null)
  const speakers = useMemo(
    () => knownSpeakers(attributes.speakerMatchList, sentences),
    [attributes.speakerMatchList, sentences],
  )
  const [isMatching, setMatching] = useState(false)
  const [loss, setLoss] = useState<Loss | null>(null)
  /** Only people write the summary's document. */
  const unlessCorrected = (question: Loss) => (summaryContentJSON ? setLoss(question) : question.run())
  const { personMap } = usePersonDirectory(false)

  const copy = () => {
    const shown = body.current!.querySelector<TiptapEditorHTMLElement>(
      '.meeting-card-text:not([hidden]) .ProseMirror',
    )
    const content =
      tab === 'transcript'
        ? { text: transcriptAsText(sentences, personMap) }
        : { html: shown?.editor?.getHTML() }
    if (copyRichText(document, content)) showHostToast(translate('common.copied.label'), ToastType.SUCCESS)
  }

  const assign = useRef<AssignSpeaker>(null)
  assign.current = (sentence, person, onlyThis) =>
    control && assignTranscriptSpeaker(control.block, control.transcript(), sentence, person, onlyThis)
  const assignSpeaker = useMemo<AssignSpeaker>(
    () =>
      (...picked) =>
        assign.current!(...picked),
    [],
  )

  const language = control?.language ?? attributes.lang ?? defaultTranscriptLanguage(i18n.language)
  const picker = canRecord && (
    <LanguagePicker language={language} onChange={code => control.setLanguage(code)} />
  )
  const isUnderWay = phase === 'recording' || phase === 'paused'
  return (
    <section
      ref={menuHost}
      className="meeting-card"
      data-phase={phase}
      aria-label={translate('memo.meeting.note')}
      contentEditable={false}
      onMouseDown={keepFocus}
    >
      <CardHeader
        attributes={attributes}
        phase={phase}
        control={control}
        canRecord={canRecord}
        onStart={() => {
          const run = () => void control?.handleStart()
          if (phase !== 'broken') return run()
          const button = 'memo.meeting.continue'
          unlessCorrected({ title: button, text: 'memo.meeting.continue.loss', button, run })
        }}
        isStarting={recording?.isStarting || summary?.request === 'uploadAudio'}
        menu={
          canRecord &&
          !isUnderWay && (
            <CardMenu
              control={control}
              phase={phase}
              onMatch={speakers.length ? () => setMatching(true) : undefined}
              onRecordAgain={() =>
                setLoss({
                  title: 'memo.meeting.record.again',
                  text: 'memo.meeting.record.again.loss',
                  button: 'memo.meeting.start',
                  run: () => void control.handleStart(),
                })
              }
              onSummarize={(title, run) =>
                unlessCorrected({ title, text: 'memo.meeting.write.summary.loss', button: title, run })
              }
            />
          )
        }
      >
        {phase === 'new' && picker}
      </CardHeader>
      <CardStrip
        phase={phase}
        isWritten={isWritten}
        isAwaited={isAwaited}
        recording={recording}
        summary={summary}
        canRetry={canRecord && phase !== 'new'}
        onRetry={summary?.retryUpload ?? (() => void control?.summary.retrySummary())}
        onDismiss={() => control?.dismissNotice()}
      />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only notes whether somebody writes */}
      <div
        ref={body}
        className="meeting-body"
        data-card-content=""
        // Takes the focus when words of the transcript are selected: ProseMirror would select the card.
        tabIndex={-1}
        // Whoever writes notes writes on after a click beside them.
        onMouseDown={event => {
          const isBeside = !(event.target as Element).closest('.ProseMirror .ProseMirror')
          if (isWriting.current && isBeside) event.preventDefault()
        }}
        onFocus={({ target }) => {
          isWriting.current = target.isContentEditable
        }}
        onBlur={() => {
          isWriting.current = false
        }}
      >
        {phase === 'new' && <MeetingInfoHeader info={info} />}
        {tabs.length > 1 && (
          <div className="meeting-tabs">
            <div role="tablist">
              {tabs.map(each => (
                <button
                  key={each}
                  type="button"
                  role="tab"
                  aria-selected={each === tab}
                  onClick={() => {
                    setTab(each)
                    // Whoever opens the notes is about to.
                    isWriting.current = each === 'notes'
                  }}
                >
                  {translate(TABS[each])}
                </button>
              ))}
            </div>
            {isUnderWay && picker}
            {!isUnderWay && (tab === 'summary' || tab === 'transcript') && (
              <IconButton
                icon={Copy}
                label={translate('common.copy.label')}
                data-export-exclude=""
                onClick={copy}
              />
            )}
            {tab === 'play' && !Platform.isApp() && (
              <IconButton
                icon={Download}
                label={translate('memo.meeting.recording.save')}
                data-export-exclude=""
                onClick={() => void saveRecordings(cardId, sound)}
              />
            )}
          </div>
        )}
        {tabs.includes('summary') && opened.has('summary') && (
          <Summary
            attributes={attributes}
            isHidden={tab !== 'summary'}
            isEditable={isEditable}
            history={summaryHistory}
            onChange={change => {
              const now = control?.block.attributes()
              // A summary that has been cleared meanwhile stays away.
              if (now?.summaryContent || now?.summaryContentJSON) control!.block.write(change)
            }}
            isAwaited={isAwaited}
          >
            {canRecord && !summary?.error && (
              <Button data-size="small" onClick={() => void control.summary.retrySummary()}>
                {translate('memo.meeting.write.summary')}
              </Button>
            )}
          </Summary>
        )}
        {tab === 'transcript' && (
          <Transcript
            sentences={sentences}
            interim={recording?.interim}
            isActive={isUnderWay}
            onAssignSpeaker={isEditable ? assignSpeaker : undefined}
          />
        )}
        {tabs.includes('play') && <MeetingPlayer cardId={cardId} files={sound} isHidden={tab !== 'play'} />}
        {opened.has('notes') && (
          <CardText
            content={attributes.notesContent}
            isHidden={tab !== 'notes'}
            history={notesHistory}
            editable={isEditable}
            label={translate('memo.meeting.tab.notes')}
            placeholder={() => translate('memo.meeting.notes.placeholder')}
            onContentChange={(notesContent, { state }) =>
              control?.block.write({
                notesContent,
                notesContentText: state.doc.textBetween(0, state.doc.content.size, '\n'),
              })
            }
          />
        )}
      </div>
      {isMatching && control && (
        <SpeakerMatchingModal
          list={speakers}
          onClose={() => setMatching(false)}
          onSubmit={matched => {
            setMatching(false)
            finishSpeakerMatching(control.block, control.transcript(), matched)
          }}
        />
      )}
      {loss && <LossDialog loss={loss} onClose={() => setLoss(null)} />}
      {(phase === 'new' || isUnderWay) && canRecord && (
        <ConsentMarquee text={translate('memo.meeting.consent')} />
      )}
    </section>
  )
}

/** Whether a summary is to be expected: it was asked for or promised, or the meeting has just ended without one. */
function useIsSummaryAwaited(summary: SummaryView | null, endedWithout: number | null): boolean {
  const since = Math.max(summary?.promisedAt ?? 0, endedWithout ?? 0)
  const isPromised = () => !summary?.error && !summary?.isFinal && Date.now() - since < SETTINGS.summaryWait
  return useEverySecond(isPromised, isPromised()) || Boolean(summary?.request)
}

/**
 * The tab that is shown, and what chooses another one. When a meeting begins or its summary comes, the new first tab opens,
 * but not for somebody who is writing in another one.
 */
function useShownTab(tabs: readonly Tab[], isWriting: RefObject<boolean>) {
  const [first] = tabs
  const [chosen, setChosen] = useState({ tab: first, of: first })
  const canStay = tabs.includes(chosen.tab) && (chosen.of === first || isWriting.current)
  const tab = canStay ? chosen.tab : first
  if (chosen.tab !== tab || chosen.of !== first) setChosen({ tab, of: first })
  return [tab, (next: Tab) => setChosen({ tab: next, of: first })] as const
}

type Control = NonNullable<ReturnType<typeof useMeetingControl>>

interface CardMenuProps {
  control: Control
  phase: CardPhase
  onMatch?(): void
  onRecordAgain(): void
  /** For whatever brings another summary. */
  onSummarize(title: TextKey, run: () => void): void
}

function CardMenu({ control, phase, onMatch, onRecordAgain, onSummarize }: CardMenuProps) {
  const translate = useTranslate()
  const { summary } = control
  return (
    <>
      <MenuEntry
        disabled={summary.view.request !== null}
        onClick={() => onSummarize('memo.meeting.upload.audio', () => chooseFile(summary))}
      >
        <Icon icon={FileUp} />
        {translate('memo.meeting.upload.audio')}
      </MenuEntry>
      {onMatch && (
        <MenuEntry onClick={onMatch}>
          <Icon icon={UsersRound} />
          {translate('memo.meeting.speaker.matching')}
        </MenuEntry>
      )}
      {phase !== 'new' && (
        <>
          <MenuEntry
            disabled={summary.view.request !== null}
            onClick={() => onSummarize('memo.meeting.write.summary.again', () => void summary.retrySummary())}
          >
            <Icon icon={Sparkles} />
            {translate('memo.meeting.write.summary.again')}
          </MenuEntry>
          {/* One that broke off is gone on with. */}
          {phase === 'finished' && (
            <MenuEntry disabled={summary.isWritingFromFile} onClick={onRecordAgain}>
              <Icon icon={RotateCcw} />
              {translate('memo.meeting.record.again')}
            </MenuEntry>
          )}
        </>
      )}
    </>
  )
}

function chooseFile(summary: Control['summary']) {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept: AUDIO_FILE_ACCEPT })
  input.onchange = () => {
    const [file] = input.files ?? []
    if (file) void summary.uploadAudioFile(file)
  }
  input.click()
}

function Transcript({
  sentences,
  interim,
  isActive,
  onAssignSpeaker,
}: {
  sentences: readonly TranscriptMessage[]
  interim?: readonly TranscriptMessage[]
  isActive: boolean
  onAssignSpeaker?: AssignSpeaker
}) {
  const translate = useTranslate()
  if (!sentences.length && !interim?.length)
    return (
      <p className="meeting-quiet">
        {translate(isActive ? 'memo.meeting.transcript.waiting' : 'memo.meeting.transcript.empty')}
      </p>
    )
  return (
    <TranscriptList
      messages={sentences}
      interim={interim}
      active={isActive}
      onAssignSpeaker={onAssignSpeaker}
    />
  )
}

interface SummaryProps {
  attributes: MeetingCardAttributes
  isHidden: boolean
  isEditable: boolean
  history: TextHistory
  onChange(attributes: Partial<MeetingCardAttributes>): void
  isAwaited: boolean
  /** Offered when there is none, and none is to be expected. */
  children: React.ReactNode
}

function Summary({ attributes, isHidden, isAwaited, children, ...props }: SummaryProps) {
  const translate = useTranslate()
  const { summaryContent, summaryContentJSON } = attributes
  const content = useMemo(
    () => summaryDocument({ summaryContent, summaryContentJSON }),
    [summaryContent, summaryContentJSON],
  )
  const isOffline = useIsOffline()
  if (content)
    return (
      <CardText
        content={content}
        isHidden={isHidden}
        history={props.history}
        editable={props.isEditable}
        label={translate('memo.meeting.tab.summary')}
        placeholder={() => translate('memo.meeting.summary.placeholder')}
        onContentChange={summaryContentJSON =>
          props.onChange({ summaryContentJSON, summaryContent: toMarkdown(summaryContentJSON) })
        }
      />
    )
  if (isHidden) return null
  if (isAwaited)
    return (
      <div className="meeting-quiet">
        {isOffline ? <Icon icon={CloudOff} /> : <BusyIndicator />}
        <p>{translate(isOffline ? 'memo.meeting.summary.offline' : 'memo.meeting.summary.writing')}</p>
      </div>
    )
  return (
    <div className="meeting-quiet">
      <p>{translate('memo.meeting.summary.none')}</p>
      {children}
    </div>
  )
}
