import katex from 'katex'
import katexStyles from 'katex/dist/katex.min.css?inline'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { NewestEntries } from '../../../common/newestEntries.ts'
import { addFonts, addStyles } from '../../ui/styleRoot.ts'

const FONT_FACES = /@font-face\s*\{[^}]*\}/g

addFonts(katexStyles.match(FONT_FACES)?.join('\n') ?? '')
addStyles(katexStyles.replace(FONT_FACES, ''), 'blocks')

const typeset = new NewestEntries<string>(1000)

/** A matrix of 10,000 cells freezes the page, and so does a formula whose macros make one. */
const MAX_SOURCE = 10_000
const MAX_ADDED = 20_000
/** A cell takes longer than other signs. */
const CELL_WEIGHT = 10

const weigh = (signs: readonly string[]) =>
  signs.reduce((sum, sign) => sum + (sign === '&' ? CELL_WEIGHT : 1), 0)

/** A formula as HTML. Its errors stand in the output; it loads nothing and leads nowhere. One that is too long is not set. */
export function typesetFormula(source: string, displayMode: boolean): string {
  return getOrAdd(typeset, `${displayMode} ${source}`, () => {
    if (source.length > MAX_SOURCE || weigh([...source]) > MAX_SOURCE) {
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
      macros: countedMacros(),
    })
  })
}

interface Macro {
  tokens: { text: string }[]
}

interface MacroContext {
  consumeArgs(...expected: unknown[]): Macro['tokens'][]
}

/**
 * Where a formula puts its own macros. KaTeX limits how often they expand, but a few that repeat their argument ten times
 * make a million signs: here, what they add is counted before it is added.
 */
function countedMacros(): Record<string, object> {
  let added = 0
  let placeholders = 0
  function add(count: number) {
    added += count
    if (added > MAX_ADDED) throw new katex.ParseError('The macros make this formula too long')
  }
  function counted(macro: Macro) {
    return (context: MacroContext) => {
      const signs = macro.tokens.map(({ text }) => text)
      add(weigh(signs))
      placeholders = signs.filter(sign => sign === '#').length
      if (!Object.hasOwn(context, 'consumeArgs')) {
        const { consumeArgs } = context
        context.consumeArgs = (...expected) => {
          const values = consumeArgs.apply(context, expected)
          add(placeholders * Math.max(0, ...values.map(value => weigh(value.map(({ text }) => text)))))
          placeholders = 0
          return values
        }
      }
      return macro
    }
  }
  return new Proxy<Record<string, object>>(
    {},
    {
      set: (macros, name, macro) =>
        Reflect.set(macros, name, Array.isArray(macro?.tokens) ? counted(macro) : macro),
    },
  )
}
