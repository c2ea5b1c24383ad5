import { Extension } from '@tiptap/core'
import { diagramLanguageName } from './source/diagramLanguages.ts'

/** Pastes diagrams as their source where there are none, as in comments. */
export const DiagramsAsCode = Extension.create({
  name: 'diagramsAsCode',
  // Ahead of the paste handlers that look at what kind of HTML there is.
  priority: 5000,

  transformPastedHTML(html) {
    if (!html.includes('codeDiagram')) return html
    const { body } = new DOMParser().parseFromString(html, 'text/html')
    for (const diagram of body.querySelectorAll<HTMLElement>('div[data-type="codeDiagram"]')) {
      const { diagramSrc, diagramLang = '', pmSlice } = diagram.dataset
      const block = document.createElement(diagramSrc ? 'pre' : 'p')
      const text = document.createElement(diagramSrc ? 'code' : 'span')
      text.className = `language-${diagramLang}`
      text.textContent = diagramSrc || `[${diagramLanguageName(diagramLang)}]`
      block.append(text)
      // The first element says how ProseMirror cut the slice.
      if (pmSlice) block.dataset.pmSlice = pmSlice
      diagram.replaceWith(block)
    }
    return body.innerHTML
  },
})
