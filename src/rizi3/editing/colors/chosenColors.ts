import type { MarkViewRenderer } from '@tiptap/core'
import { Highlight } from '@tiptap/extension-highlight'
import { TextStyle } from '@tiptap/extension-text-style'
import { DOMSerializer } from '@tiptap/pm/model'

/** Text whose colour a person chose. Of the other looks that pasted text brings, it keeps nothing. */
export const ColoredText = TextStyle.extend({
  addMarkView: () => nameColor,
  parseHTML: () => [{ tag: 'span', consuming: false, getAttrs: span => Boolean(span.style.color) && null }],
})

/** Highlighted text. Office programs and mails write it as a background. */
export const ColoredHighlight = Highlight.extend({
  addMarkView: () => nameColor,
  parseHTML: () => [
    { tag: 'mark' },
    { tag: 'span', consuming: false, getAttrs: span => Boolean(span.style.backgroundColor) && null },
  ],
}).configure({ multicolor: true })

/** Names the chosen colour for the style sheet, which makes it fit the dark theme. What is copied or stored lacks the name. */
const nameColor: MarkViewRenderer = ({ mark, inline }) => {
  const view = DOMSerializer.renderSpec(document, mark.type.spec.toDOM!(mark, inline))
  const dom = view.dom as HTMLElement
  if (mark.attrs.color) dom.style.setProperty('--chosen-color', mark.attrs.color)
  return { dom }
}
