import { isRecord } from '../../../common/isRecord.ts'
import { inBrackets, markdownLink } from '../../editing/content/markdownLink.ts'
import { translate } from '../../shell/i18n.ts'

/** One topic of a map. Whatever else it has belongs to the widget. */
export interface Topic {
  id?: string
  topic?: string
  hyperLink?: string
  children?: Topic[]
}

export interface MindMapData {
  nodeData?: Topic
  /** Connections between topics. */
  arrows?: object[]
  /** Brackets around neighbouring topics. */
  summaries?: object[]
  theme?: { cssVar?: Record<string, string> }
}

export function defaultMap(): MindMapData {
  return { nodeData: { id: 'root', topic: translate('editor.add.text'), children: [] } }
}

export const childrenOf = ({ children }: Topic): Topic[] =>
  Array.isArray(children) ? children.filter(isRecord) : []

export function rootOf(data: unknown): Topic | null {
  return isRecord(data) && isRecord(data.nodeData) ? data.nodeData : null
}

export function countTopics(topic: Topic): number {
  return childrenOf(topic).reduce((count, child) => count + countTopics(child), 1)
}

/** How many topics stand below each other in the drawn map. */
export function countRows(topic: Topic): number {
  return Math.max(
    1,
    childrenOf(topic).reduce((rows, child) => rows + countRows(child), 0),
  )
}

export function mapMarkdown(topic: Topic, depth = 0): string {
  const text = inBrackets(lineOf(topic.topic))
  const link = typeof topic.hyperLink === 'string' ? topic.hyperLink.trim() : ''
  const written = text || '(untitled)'
  const line = link ? markdownLink(written, link) : written
  const children = childrenOf(topic).map(child => mapMarkdown(child, depth + 1))
  return [`${'  '.repeat(depth)}- ${line}`, ...children].join('\n')
}

/** A topic and those below it as an item of an HTML list, in the form of ProseMirror's DOMOutputSpec. */
export function topicItem(topic: Topic): unknown[] {
  const children = childrenOf(topic).map(topicItem)
  return ['li', lineOf(topic.topic), ...(children.length ? [['ul', ...children]] : [])]
}

const lineOf = (text: unknown) => (typeof text === 'string' ? text.replace(/\s*[\r\n]+\s*/g, ' ').trim() : '')
