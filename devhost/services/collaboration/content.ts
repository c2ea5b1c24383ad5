import * as Y from 'yjs'
import type { ContentNode } from '../../../src/rizi3/editing/content/sample.ts'

type Attributes = NonNullable<ContentNode['attrs']>

/** Appends blocks to a memo's Y.Doc. Any type may stand among them, also one that no build knows yet. */
export function appendContent(memo: Y.Doc, blocks: readonly ContentNode[]) {
  memo.getXmlFragment('default').push(blocks.map(sharedElement))
}

/** What a service writes into a meeting card. */
export interface CardChange {
  cardId: string
  attributes?: Attributes
  sentence?: object
}

export function changeCard(memo: Y.Doc, { cardId, attributes = {}, sentence }: CardChange) {
  const cards = memo.getXmlFragment('default').createTreeWalker(each => each instanceof Y.XmlElement)
  for (const each of cards) {
    const card = each as Y.XmlElement<Attributes>
    if (card.getAttribute('cardId') !== cardId) continue
    for (const [name, value] of Object.entries(attributes)) if (value !== null) card.setAttribute(name, value)
  }
  if (!sentence) return
  const transcripts = memo.getMap<Y.Array<object>>('aiMeetingNotes')
  if (!transcripts.has(cardId)) transcripts.set(cardId, new Y.Array<object>())
  transcripts.get(cardId)!.push([sentence])
}

function sharedElement({ type, attrs = {}, content = [] }: ContentNode): Y.XmlElement {
  const element = new Y.XmlElement<Attributes>(type)
  for (const [name, value] of Object.entries(attrs)) if (value !== null) element.setAttribute(name, value)
  element.insert(0, sharedChildren(content))
  return element as Y.XmlElement
}

/** Neighbouring runs of text share one text, whatever their marks are. */
function sharedChildren(nodes: readonly ContentNode[]): (Y.XmlElement | Y.XmlText)[] {
  const children: (Y.XmlElement | Y.XmlText)[] = []
  for (let index = 0; index < nodes.length; index++) {
    const start = index
    while (nodes[index + 1]?.type === 'text' && nodes[start].type === 'text') index++
    children.push(
      nodes[start].type === 'text' ? sharedText(nodes.slice(start, index + 1)) : sharedElement(nodes[start]),
    )
  }
  return children
}

function sharedText(runs: readonly ContentNode[]): Y.XmlText {
  const text = new Y.XmlText()
  text.applyDelta(
    runs.map(run => ({
      insert: run.text ?? '',
      attributes: Object.fromEntries((run.marks ?? []).map(mark => [mark.type, mark.attrs ?? {}])),
    })),
  )
  return text
}
