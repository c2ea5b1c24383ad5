import * as Y from 'yjs'
import { forwardedIn } from './copies.ts'
import { livingUnits } from './sharedUnits.ts'

/** Makes one text of those that stand side by side in a line, as they do when what was between them is gone. */
export function joinTexts(line: Y.XmlElement) {
  const children = line.toArray()
  for (let at = children.length - 1; at > 0; at--) {
    const [text, next] = [children[at - 1], children[at]]
    if (!(text instanceof Y.XmlText && next instanceof Y.XmlText)) continue
    line.doc!.transact(change => {
      const [start, letters] = [text.length, livingUnits(next)]
      text.applyDelta([{ retain: start }, ...next.toDelta()])
      line.delete(at, 1)
      const copies = livingUnits(text).slice(start)
      letters.forEach(({ key }, offset) => void forwardedIn(change).set(key, copies[offset].key))
    })
  }
}
