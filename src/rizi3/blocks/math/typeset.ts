import katex from 'katex'
import katexStyles from 'katex/dist/katex.min.css?inline'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { addFonts, addStyles } from '../../ui/styleRoot.ts'

const FONT_FACES = /@font-face\s*\{[^}]*\}/g

addFonts(katexStyles.match(FONT_FACES)?.join('\n') ?? '')
addStyles(katexStyles.replace(FONT_FACES, ''), 'blocks')

const typeset = new Map<string, string>()

/** A formula as HTML. Its errors stand in the output; it loads nothing and leads nowhere. */
export function typesetFormula(source: string, displayMode: boolean): string {
  return getOrAdd(typeset, `${displayMode} ${source}`, () =>
    katex.renderToString(source, {
      displayMode,
      throwOnError: false,
      output: 'html',
      trust: false,
      errorColor: 'var(--ui-danger)',
    }),
  )
}
