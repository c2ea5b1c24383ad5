import { AudioLines } from 'lucide-react'
import type { Feature, MemoAction } from '../editing/features.ts'
import { useEditorStore } from '../shell/editorStore.ts'
import { retryImport } from '../shell/retryImport.ts'
import { onDemand } from '../ui/onDemand.ts'
import { ensureInitComponents } from './block/hostCards.ts'
import { isCardInterrupted } from './block/liveness.ts'
import { canInsertAIMeeting } from './block/meetingCards.ts'
import { MeetingNote } from './block/meetingNote.ts'
import { isUnderWay } from './status.ts'

declare module '../editing/features.ts' {
  interface FeatureActions {
    meeting: MemoAction
  }
}

/** Meeting cards: record, read along, get a summary. */
export const recording: Feature = {
  extensions: {
    document: ({ isPreview = false }) => [MeetingNote.configure({ isStatic: isPreview })],
    display: () => [MeetingNote.configure({ isStatic: true })],
  },
  blocks: {
    aiMeetingNote: {
      hasId: false,
      kind: 'component',
      isCommentable: true,
      insertedBy: 'meeting',
      cardActions: [],
      isLocked: ({ cardId, recordingStatus }) =>
        isUnderWay(recordingStatus) && !isCardInterrupted(useEditorStore.getState().yDoc, String(cardId)),
    },
  },
  actions: {
    meeting: {
      text: 'memo.meeting.note',
      icon: AudioLines,
      isAllowed: canInsertAIMeeting,
      run: chain => chain.createAIMeetingNote(),
      slash: { keywords: 'meeting note 会议 纪要 会议纪要' },
    },
  },
  pages: [
    { path: '/recording-note', Page: onDemand(() => import('./notePage/RecordingNoteEditor.tsx')) },
    { path: '/recording-bridge-demo', Page: onDemand(() => import('./notePage/RecordingBridgeDemo.tsx')) },
  ],
  hostCommands: {
    'editor.insert.aiMeetingNote': editor => void editor.commands.createAIMeetingNote(),
    'editor.record.aiMeetingStatus': (_editor, { cardId, status }) => {
      void import('./card/control.ts').then(({ openCards }) =>
        openCards.get(String(cardId))?.applyHostRecordingStatus(status),
      )
    },
  },
  companions: {
    hostCards: ({ editor, yDoc }) => ensureInitComponents(editor, yDoc),
    recordings({ editor, yDoc }) {
      let end = () => {}
      let isEnded = false
      void retryImport(() => import('./recovery/followRecordings.ts')).then(({ followRecordings }) => {
        if (!isEnded) end = followRecordings(editor, yDoc)
      })
      return () => {
        isEnded = true
        end()
      }
    },
  },
}
