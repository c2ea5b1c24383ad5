import type { Editor, JSONContent } from '@tiptap/core'
import { CircleAlert } from 'lucide-react'
import type { RefObject } from 'react'
import { useTranslate } from '../../shell/i18n.ts'
import { Icon } from '../../ui/Icon.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { CardText } from '../card/CardText.tsx'
import { LanguagePicker } from '../card/LanguagePicker.tsx'
import cardStyles from '../card/MeetingCard.css?inline'
import { TranscriptList } from '../card/TranscriptList.tsx'
import { isInterim, isSentence } from '../transcript/messages.ts'
import splitStyles from './TranscriptSplitView.css?inline'
import type { SessionView } from './transcriptSession.ts'

addStyles(cardStyles, 'blocks')
addStyles(splitStyles, 'blocks')

interface TranscriptSplitViewProps extends SessionView {
  /** The voices of a draft aren't told apart yet. */
  recordingDraft: boolean
  /** The host is recording. */
  active: boolean
  transcriptLanguage: string
  onTranscriptLanguageChange(code: string): void
  onNotesContentChange(json: JSONContent, editor: Editor): void
  /** Receives what hands over the notes at once. */
  deliverNotes: RefObject<() => void>
}

/** The live transcript beside the notes. */
export function TranscriptSplitView(props: TranscriptSplitViewProps) {
  const { messages, state, active, transcriptLanguage, onTranscriptLanguageChange } = props
  const translate = useTranslate()
  const isLost = state === 'interrupted' || state === 'degraded'
  const block = 'recording-note-split-view'
  return (
    <main className={block}>
      <section className={`${block}__transcript`} aria-label={translate('common.transcript.label')}>
        <header className={`${block}__transcript-title`}>
          {translate('common.transcript.label')}
          <LanguagePicker language={transcriptLanguage} onChange={onTranscriptLanguageChange} />
        </header>
        {active && isLost && (
          <div className={`${block}__transcript-interrupted`} role="status">
            <Icon icon={CircleAlert} className={`${block}__transcript-interrupted-icon`} />
            {translate('memo.meeting.transcription.lost')}
          </div>
        )}
        {active && !messages.length && !isLost ? (
          <div className={`${block}__transcript-placeholder`}>
            <div className={`${block}__transcript-placeholder-dots`}>
              <span />
              <span />
              <span />
            </div>
          </div>
        ) : (
          <TranscriptList
            messages={messages.filter(isSentence)}
            interim={messages.filter(isInterim)}
            active={active}
            showsSpeakers={!props.recordingDraft}
          />
        )}
      </section>
      <section className={`${block}__notes`} aria-label={translate('memo.meeting.tab.notes')}>
        <CardText
          content={null}
          editable
          label={translate('memo.meeting.tab.notes')}
          placeholder={() => translate('memo.meeting.notes.placeholder')}
          onContentChange={props.onNotesContentChange}
          deliverNow={props.deliverNotes}
        />
      </section>
    </main>
  )
}
