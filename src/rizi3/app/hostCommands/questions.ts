import type { Editor } from '@tiptap/core'
import type { CommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { createSelectionCommentAnchor } from '../../collab/anchors/selectionAnchor.ts'
import {
  getLocalTableCellSelection,
  type TableCellSelectionState,
} from '../../collab/carets/tableSelections.ts'
import {
  type ContentFormat,
  contentAs,
  toContentFormat,
  whenFormatIsReady,
} from '../../editing/content/contentAs.ts'
import { selectedPart } from '../../editing/content/selectedPart.ts'
import { localIdOf } from '../../editing/yjs/sharedDocument.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import type { ToHost } from '../../shell/bus/hostEvents.ts'
import { isAiAvailable } from '../../shell/config/features.ts'
import { EditorHostError, failedReply, type HostFailure } from '../../shell/editorHostError.ts'
import { getLiveEditor, useEditorStore } from '../../shell/editorStore.ts'
import { findOutlineHeadings } from '../../tools/outline/outlineHeadings.ts'
import {
  type AiSelectionSnapshot,
  buildAiSelectionSnapshot,
  EMPTY_SELECTION,
  shorten,
  textsOf,
} from './aiSelectionSnapshot.ts'

/** The answer carries the same id. */
interface HostQuestion {
  requestId?: string
}

interface ContentQuestion extends HostQuestion {
  /** "markdown" when it is missing. */
  format?: ContentFormat
}

type MemoAnswer<Fields> = Fields & HostFailure & { requestId?: string }

type Answers = ToHost[`${QuestionName}.response`]
type AnyQuestion = HostQuestion & Record<string, unknown>

interface Answerer {
  /** Only for the host's AI features. */
  isForAi?: boolean
  /** The question names the format of the content that it asks for. */
  hasFormat?: boolean
  /** What the reply says when there is nothing to say. */
  blank(question: AnyQuestion): object
  /** Its name in the log. */
  log: string
  /** What failed, when the fault itself doesn't say. */
  failure: string
  answer(editor: Editor, question: AnyQuestion): object
}

/** What the host can ask an open memo, by the name of its events. */
const QUESTIONS = {
  'editor.outline.get': {
    blank: () => ({ outline: [] }),
    log: 'OnHostOutlineGet',
    failure: '获取目录失败',
    answer: editor => ({ outline: outlineForHost(editor) }),
  },
  'editor.content.get': {
    hasFormat: true,
    blank: ({ format, selectionOnly }) => ({
      format: toContentFormat(format),
      selectionOnly: Boolean(selectionOnly),
      content: '',
    }),
    log: 'OnHostContentGet',
    failure: '获取内容失败',
    answer(editor, { format, selectionOnly }) {
      refuseHalfAMemo()
      const part = selectionOnly ? someSelection(editor) : undefined
      return { content: contentAs(editor, toContentFormat(format), part?.content) }
    },
  },
  'editor.ai.selection.get': {
    isForAi: true,
    blank: () => EMPTY_SELECTION,
    log: 'OnHostAiSelectionGet',
    failure: '获取选区失败',
    answer: buildAiSelectionSnapshot,
  },
  'editor.ai.context.get': {
    isForAi: true,
    hasFormat: true,
    blank: ({ scope = 'doc', format = 'markdown' }) => ({ scope, format, content: '', empty: true }),
    log: 'OnHostAiContextGet',
    failure: '获取上下文失败',
    answer(editor, { scope, format }) {
      refuseHalfAMemo()
      const part = scope === 'selection' ? someSelection(editor) : undefined
      const content = contentAs(editor, toContentFormat(format), part?.content)
      const range = part && { range: { from: part.from, to: part.to } }
      return { content, empty: !content, ...range }
    },
  },
  'editor.ai.selection.anchor.get': {
    isForAi: true,
    blank: () => ({ anchor: null, text: '', truncated: false }),
    log: 'OnHostAiSelectionAnchorGet',
    failure: '获取锚点失败',
    answer(editor) {
      refuseHalfAMemo()
      const localId = localIdOf(useEditorStore.getState().yDoc)
      if (!localId) throw new EditorHostError('E_DOCUMENT_ID_UNAVAILABLE')
      const part = someSelection(editor)
      const { plainText } = textsOf(part)
      if (!part.isAtom && !plainText)
        throw new EditorHostError('E_EMPTY_SELECTION', 'E_EMPTY_SELECTION: 当前选区没有纯文本')
      const anchor = createSelectionCommentAnchor(editor, part)
      if (!anchor) throw new EditorHostError('E_ANCHOR_UNAVAILABLE')
      const { preview: text, truncated } = shorten(plainText)
      const table = part.selection && getLocalTableCellSelection(editor.state.doc, part.selection)
      return { localId, anchor, table, text, truncated }
    },
  },
} satisfies Record<string, Answerer>

type QuestionName = keyof typeof QUESTIONS

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    'editor.outline.get.request': HostQuestion
    'editor.content.get.request': ContentQuestion & { selectionOnly?: boolean }
    'editor.ai.selection.get.request': HostQuestion
    'editor.ai.context.get.request': ContentQuestion & { scope?: 'doc' | 'selection' }
    'editor.ai.selection.anchor.get.request': HostQuestion
  }
  interface ToHost {
    'editor.outline.get.response': MemoAnswer<{ outline: { id: string; level: number; text: string }[] }>
    'editor.content.get.response': MemoAnswer<{
      format: ContentFormat
      selectionOnly: boolean
      content: string
    }>
    'editor.ai.selection.get.response': MemoAnswer<AiSelectionSnapshot>
    /** `range` comes with a selection, in positions of ProseMirror. */
    'editor.ai.context.get.response': MemoAnswer<{
      scope: 'doc' | 'selection'
      format: ContentFormat
      content: string
      empty: boolean
      range?: { from: number; to: number }
    }>
    /** The anchor stays at its words while others write: "editor.scroll.toPosition" and comments take it. */
    'editor.ai.selection.anchor.get.response': MemoAnswer<{
      localId?: string
      anchor: CommentAnchor | null
      /** What is selected of a table. */
      table?: TableCellSelectionState | null
      text: string
      truncated: boolean
    }>
  }
}

/** Answers every question of the host once, with or without an open memo, until the returned function is called. */
export function listenForQuestions(): () => void {
  const ends = (Object.keys(QUESTIONS) as QuestionName[]).map(name =>
    hostBus.on(`${name}.request`, (question, messageId) =>
      answerHost(name, { ...question, requestId: question?.requestId ?? messageId }),
    ),
  )
  return () => {
    for (const end of ends) end()
  }
}

export function answerHost(name: QuestionName, { requestId, ...question }: AnyQuestion) {
  const { hasFormat }: Answerer = QUESTIONS[name]
  whenFormatIsReady(hasFormat ? toContentFormat(question.format) : 'text', () =>
    hostBus.emit(`${name}.response`, { requestId, ...replyTo(name, question) } as Answers),
  )
}

function replyTo(name: QuestionName, question: AnyQuestion): object {
  const { isForAi, blank, log, failure, answer }: Answerer = QUESTIONS[name]
  try {
    if (isForAi && !isAiAvailable()) throw new EditorHostError('E_PERMISSION_DENIED')
    const open = getLiveEditor()
    if (!open) throw new EditorHostError('E_EDITOR_NOT_READY')
    return { ...blank(question), ...answer(open.editor, question) }
  } catch (fault) {
    logFault(fault, log, failure)
    return { ...blank(question), ...failedReply(fault, failure) }
  }
}

/** Faults of the page. That nothing is selected, or may be read, is no fault. */
const LOGGED: Partial<Record<EditorHostError['code'], string>> = {
  E_EDITOR_NOT_READY: '编辑器实例不存在',
  E_ANCHOR_UNAVAILABLE: 'ySyncState 未就绪',
}

function logFault(fault: unknown, log: string, failure: string) {
  if (!(fault instanceof EditorHostError)) console.error(`[${log}] ${failure}`, fault)
  else if (LOGGED[fault.code]) console.warn(`[${log}] error: ${fault.code} ${LOGGED[fault.code]}`)
}

/** The headings for the host. Their ids lead back to them with "editor.scroll.toHeading". */
export function outlineForHost({ state }: Editor) {
  return findOutlineHeadings(state.doc).map(({ id, level, text }) => ({ id, level, text }))
}

function someSelection(editor: Editor) {
  const part = selectedPart(editor)
  if (!part) throw new EditorHostError('E_EMPTY_SELECTION')
  return part
}

/** A memo with content of a newer build would be read without it. */
function refuseHalfAMemo() {
  if (useEditorStore.getState().compatBlocked) throw new EditorHostError('E_DEGRADED')
}
