import { Extension } from '@tiptap/core'
import { nodeTypePlainLabel } from './plainLabel.ts'

/** Pastes cards whose HTML has no text as their label and title where there are no cards, as in comments. */
export const CardsAsText = Extension.create({
  name: 'cardsAsText',
  // Ahead of the paste handlers that look at what kind of HTML there is.
  priority: 5000,

  transformPastedHTML(html) {
    if (!html.includes('data-type=')) return html
    const { body } = new DOMParser().parseFromString(html, 'text/html')
    for (const card of body.querySelectorAll<HTMLElement>('div[data-type]:empty')) {
      const title = Object.entries(card.dataset).find(([name]) => /title$/i.test(name))?.[1]
      const text = [nodeTypePlainLabel(card.dataset.type!), title].filter(Boolean).join(' ')
      if (!text) continue
      const line = document.createElement('p')
      line.textContent = text
      // The first element says how ProseMirror cut the slice.
      if (card.dataset.pmSlice) line.dataset.pmSlice = card.dataset.pmSlice
      card.replaceWith(line)
    }
    return body.innerHTML
  },
})
