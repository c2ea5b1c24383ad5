import katex from 'katex'
import katexStyles from 'katex/dist/katex.min.css?inline'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { NewestEntries } from '../../../common/newestEntries.ts'
import { addFonts, addStyles } from '../../ui/styleRoot.ts'

const FONT_FACES = /@font-face\s*\{[^}]*\}/g

addFonts(katexStyles.match(FONT_FACES)?.join('\n') ?? '')
addStyles(katexStyles.replace(FONT_FACES, ''), 'blocks')

const typeset = new NewestEntries<string>(1000)

/** A matrix of 50,000 cells freezes the page, and so does a formula whose macros make one. */
const MAX_SOURCE = 10_000
const MAX_EXPANDED = 50_000
const DEFINES_MACROS = /\\([egx]?def|((re)?new|provide)command)\b/

/** A formula as HTML. Its errors stand in the output; it loads nothing and leads nowhere. One that is too long is not set. */
export function typesetFormula(source: string, displayMode: boolean): string {
  return getOrAdd(typeset, `${displayMode} ${source}`, () => {
    if (source.length > MAX_SOURCE) {
      const text = document.createElement('span')
      text.textContent = source
      return text.outerHTML
    }
    return katex.renderToString(source, {
      displayMode,
      throwOnError: false,
      output: 'html',
      trust: false,
      errorColor: 'var(--ui-danger)',
      // Each expansion adds as much as the source's length at most.
      ...(DEFINES_MACROS.test(source) && { maxExpand: Math.min(1000, MAX_EXPANDED / source.length) }),
    })
  })
}
