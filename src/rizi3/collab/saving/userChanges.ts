import * as Y from 'yjs'

/** What a change touched: the memo's text and blocks, data kept beside them, or nothing that has to be saved. */
type ChangeKind = 'content' | 'data' | 'none'

export function classifyChange({ doc, changed, changedParentTypes }: Y.Transaction): ChangeKind {
  if (changedParentTypes.has(doc.getXmlFragment('default') as never)) return 'content'
  return changed.size ? 'data' : 'none'
}

/** Whether the memo holds more than the empty lines that an editor starts with. */
export function holdsUserContent(yDoc: Y.Doc): boolean {
  return yDoc
    .getXmlFragment('default')
    .toArray()
    .some(block => !(block instanceof Y.XmlElement) || block.nodeName !== 'paragraph' || hasContent(block))
}

function hasContent(paragraph: Y.XmlElement): boolean {
  return paragraph.toArray().some(child => !(child instanceof Y.XmlText) || child.length > 0)
}
