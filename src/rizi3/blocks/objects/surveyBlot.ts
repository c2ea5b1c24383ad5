import type { Attributes } from '@tiptap/core'
import { ClipboardList, Lock } from 'lucide-react'
import { inBrackets } from '../../editing/content/markdownLink.ts'
import { i18n, translate } from '../../shell/i18n.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { part } from '../../ui/part.ts'
import { dataAttributes, OBJECT_TYPE } from '../cards/dataAttributes.ts'
import { drawContent, insertCard, objectCard } from './objectCard.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    surveyBlot: { insertSurveyBlot(attributes?: unknown): ReturnType }
  }
}

interface Survey {
  creatorName: string
  /** In ms since 1970. */
  deadlineTime: string | number
  isAnonymous: unknown
  status: unknown
}

const ENDED = 2

const FIELDS = dataAttributes({
  title: ['data-survey-blot-title', ''],
  content: ['data-survey-blot-content', ''],
  surveyId: ['data-survey-blot-survey-id', ''],
  msgId: ['data-survey-blot-msg-id', ''],
  stateBase64: ['data-survey-blot-state-base64', ''],
  type: ['data-survey-blot-type', null, undefined, OBJECT_TYPE],
  creatorName: ['data-survey-blot-creator-name', ''],
  deadlineTime: ['data-survey-blot-deadline-time', ''],
  isAnonymous: ['data-survey-blot-is-anonymous', ''],
  status: ['data-survey-blot-status', ''],
  h5Link: ['data-survey-blot-h5-link', ''],
})

/** Older apps wrote the values under their own names. */
export const PLAIN_SURVEY_ATTRIBUTES: readonly string[] = Object.keys(FIELDS).map(name => name.toLowerCase())

export const SurveyBlot = objectCard({
  name: 'surveyBlot',
  className: 'survey-blot-wrap',
  attributes: alsoPlain(FIELDS),
  readsElements: ['surveyblot'],
  markdown(values) {
    const title = `[${label(values)}] ${inBrackets(String(values.title ?? '').trim())}`.trim()
    const details = [
      inBrackets(String(values.creatorName ?? '').trim()),
      ends(values),
      isAnonymous(values) && translate('poll.anonymous.marker'),
    ]
    const content = inBrackets(String(values.content ?? '').trim())
    return [title, details.filter(Boolean).join(' | '), content].filter(Boolean).join('\n\n')
  },
  preview: ({ type, title, surveyId, msgId, h5Link, stateBase64 }) => ({
    type,
    title,
    surveyId,
    msgId,
    ...(h5Link && { h5Link }),
    memoContentVo: { stateBase64 },
  }),
  Icon: ClipboardList,
  label,
  body(values) {
    const { creatorName, content } = values
    const deadline = ends(values)
    const details = [
      creatorName,
      deadline && creatorName && part('i', '', ['|']),
      deadline && part('em', '', [deadline]),
      isAnonymous(values) && part('em', '', [iconElement(Lock, 14), translate('poll.anonymous.marker')]),
    ].filter(Boolean)
    return [
      ...(details.length ? [part('div', 'survey-blot-meta', details)] : []),
      ...drawContent({ content }),
    ]
  },
  commands: () => ({ insertSurveyBlot: insertCard('surveyBlot') }),
})

/** Reads the values under their own names first. */
function alsoPlain(attributes: Attributes): Attributes {
  return Object.fromEntries(
    Object.entries(attributes).map(([name, attribute]) => [
      name,
      {
        ...attribute,
        parseHTML: (element: HTMLElement) => element.getAttribute(name) ?? attribute?.parseHTML?.(element),
      },
    ]),
  )
}

function label({ status, deadlineTime }: Partial<Survey>): string {
  const hasEnded = Number(status) === ENDED || (Number(deadlineTime) > 0 && Number(deadlineTime) < Date.now())
  return translate(hasEnded ? 'survey.ended.title' : 'common.survey.label')
}

function isAnonymous({ isAnonymous }: Partial<Survey>): boolean {
  return isAnonymous === true || ['1', 'true'].includes(String(isAnonymous))
}

const LOCALES: Record<string, string> = { zh: 'zh-CN', ja: 'ja-JP' }

function ends({ deadlineTime }: Partial<Survey>): string {
  const date = new Date(Number(deadlineTime))
  if (!Number(deadlineTime) || Number.isNaN(date.getTime())) return ''
  const time = date.toLocaleString(LOCALES[i18n.language.split('-')[0]] ?? 'en-US', {
    month: 'short',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    // `hour12: false` writes midnight as 24:00 in English.
    hourCycle: 'h23',
  })
  return `${translate('common.ends.label')} ${time}`
}
