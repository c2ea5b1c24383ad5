import { Extension } from '@tiptap/core'
import { nodeTypePlainLabel } from '../../editing/blockTypes.ts'

/** Pastes pictures, and cards whose HTML has no text, as their label and title where there are none, as in comments. */
export const CardsAsText = Extension.create({
  name: 'cardsAsText',
  // After the conversion of other programs' HTML, where some pictures are checkboxes.
  priority: 500,

  transformPastedHTML(html) {
    if (!/data-type=|<img/i.test(html)) return html
    const { body } = new DOMParser().parseFromString(html, 'text/html')
    for (const card of body.querySelectorAll<HTMLElement>('div[data-type]:empty')) {
      const title = Object.entries(card.dataset).find(([name]) => /title$/i.test(name))?.[1]
      const text = [nodeTypePlainLabel(card.dataset.type!), title].filter(Boolean).join(' ')
      if (text) replaceByText(card, 'p', text)
    }
    for (const picture of body.querySelectorAll('img'))
      replaceByText(picture, picture.dataset.pmSlice ? 'p' : 'span', nodeTypePlainLabel('image'))
    return body.innerHTML
  },
})

function replaceByText(element: HTMLElement, tag: 'p' | 'span', text: string) {
  const replacement = document.createElement(tag)
  replacement.textContent = text
  // The first element says how ProseMirror cut the slice.
  if (element.dataset.pmSlice) replacement.dataset.pmSlice = element.dataset.pmSlice
  element.replaceWith(replacement)
}
