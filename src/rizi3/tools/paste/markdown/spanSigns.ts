import {
  attention,
  blockQuote,
  codeFenced,
  list,
  setextUnderline,
  thematicBreak,
} from 'micromark-core-commonmark'
import type { Code, Construct, Extension, TokenizeContext } from 'micromark-util-types'
import { beginningWhere } from './beginningWhere.ts'

/** Where in a line a list or quote may still begin: of a thousand inside each other, no browser could draw the memo. */
const LAST_COLUMN = 200

/** Pairing signs takes a time that grows with the square of their number. */
const MOST_SIGNS = 2000

const [ASTERISK, DASH, UNDERSCORE, EQUALS, GREATER_THAN, BACKTICK, TILDE] = [42, 45, 95, 61, 62, 96, 126]

/** Letters and digits of a script that puts blanks between words. Others have none, so marks begin amid their text. */
const SPACED = /[\p{Script=Latin}\p{N}]/u
const WORD = /[\p{L}\p{N}]/u
const SIGN = /[\p{P}\p{S}]/u

/**
 * The characters on both sides of a single sign that begins emphasis, and the one behind a sign that ends it. Such signs
 * also stand in code, sums and file names: `count(*)`, `rm *.js *.ts`.
 */
const OPENS = /^([\s*_~=]|[^\0-\x7f\p{L}\p{N}]|[([{"'>|-](?![\p{P}\p{S}]))[^)\]},.;:?/|>%#@+^-]/u
const CLOSES = /[\s*_~=)\]}"'<|.,;:!?-]|[^\0-\x7f\p{L}\p{N}]/u
/** Names in Python, such as `__init__`, stand before brackets, in quotes and in assignments. */
const OPENS_UNLIKE_NAME = /^([\s*~]|[^\0-\x7f\p{L}\p{N}])/u
const CLOSES_UNLIKE_NAME = /^([\s*~]|[^\0-\x7f\p{L}\p{N}]|[.,;:!?](?!\w))(?!\s*=)/u

/** Names with a meaning in Python stand in any text: `Call __init__ first.` */
const NAMES =
  'all call class del dict doc enter eq exit file getitem hash init iter len main name new next pycache repr setitem slots str version'
const NAME = new RegExp(`^__(${NAMES.replaceAll(' ', '|')})__$`)

/** The first letters of a word between two pairs of signs, as in `**P**ortable`. */
const INITIALS = /(^|[^\p{L}\p{N}])([*~=])\2[\p{L}\p{N}]+$/u

/** A date with points, or a year at the end of a sentence: `2026. 12. 27`, `27. 12. 2026`. */
const DATE = /^(\d{4}\.|\d\d?\. +\d\d?\.)(\s|$)/

/** What a terminal draws below the head of a table: `---- ------`. */
const COLUMN_LINES = /^(.)\1+[ \t]+\1/

function isNameAround(text: string, start: number, end: number): boolean {
  const [before] = /\w*$/.exec(text.slice(Math.max(0, start - 20), start))!
  const [after] = /^\w*/.exec(text.slice(end, end + 20))!
  return NAME.test(before + text.slice(start, end) + after)
}

/** Whether the signs from `start` to `end` may begin marked text, and whether they may end it. */
function spanRole(text: string, start: number, end: number): { opens: boolean; closes: boolean } {
  const before = text[start - 1] ?? ' '
  const isEscape = text[end] === '\\' && SIGN.test(text[end + 1] ?? '')
  const after = text[isEscape ? end + 1 : end] ?? ' '
  const isSingle = end - start === 1
  const isUnderscore = text[start] === '_'
  const amidWord = isSingle || isUnderscore ? WORD : SPACED
  const isInPath = text.startsWith('/*', end) || (before === '/' && !WORD.test(after))
  const isOfName = isUnderscore && !isSingle && isNameAround(text, start, end)
  if (isInPath || isOfName) return { opens: false, closes: false }
  if (amidWord.test(before) && amidWord.test(after))
    return { opens: false, closes: !isSingle && INITIALS.test(text.slice(Math.max(0, start - 20), start)) }
  const opens = /\S/.test(after) && !(SIGN.test(after) && SPACED.test(before))
  const closes = /\S/.test(before) && !(SIGN.test(before) && SPACED.test(after))
  if (isUnderscore && !isSingle)
    return {
      opens: opens && OPENS_UNLIKE_NAME.test(before),
      closes: closes && CLOSES_UNLIKE_NAME.test(`${text.slice(end, end + 9)} `),
    }
  if (!isSingle) return { opens, closes }
  return { opens: opens && OPENS.test(before + after), closes: closes && CLOSES.test(after) }
}

/**
 * Reads stars, underscores and the given other signs as `spanRole` says. CommonMark would find emphasis in code, sums
 * and times, and none beside the punctuation of Chinese and Japanese text. Nor do dashes below a line make a heading: in
 * mails they begin the signature. Dates are no lists of numbers.
 */
export function spanSigns(text: string, others: Record<number, Construct>): Extension {
  let paragraph: TokenizeContext | undefined
  let count = 0

  const withRole = (construct: Construct): Construct => ({
    ...construct,
    tokenize(effects, ok, nok) {
      if (paragraph !== this) {
        paragraph = this
        count = 0
      }
      const start = this.now().offset
      const setRole = (next: Code) => {
        const token = this.events.at(-1)![1]
        const { opens, closes } = spanRole(text, start, this.now().offset)
        count++
        token._open = opens && count < MOST_SIGNS
        token._close = closes && count < MOST_SIGNS
        return ok(next)
      }
      return construct.tokenize.call(this, effects, setRole, nok)
    },
  })

  const listWithoutDates = beginningWhere(list, 'listWithoutDates', ({ column, offset }) => {
    return column < LAST_COLUMN && !DATE.test(text.slice(offset, offset + 20))
  })
  // Longer lines of tildes underline headings and part mails.
  const tildeFence = beginningWhere(codeFenced, 'tildeFence', ({ offset }) => {
    return text[offset + 3] !== '~' && text.includes('~~~', offset + 3)
  })
  const shallowQuote = beginningWhere(blockQuote, 'shallowQuote', ({ column }) => column < LAST_COLUMN)

  const lineAcross = beginningWhere(thematicBreak, 'lineAcross', ({ offset }) => {
    return !COLUMN_LINES.test(text.slice(offset, offset + 200))
  })

  const signs = { [ASTERISK]: attention, [UNDERSCORE]: attention, ...others }
  return {
    text: Object.fromEntries(Object.entries(signs).map(([code, construct]) => [code, withRole(construct)])),
    document: {
      ...Object.fromEntries(Array.from('*+-0123456789', sign => [sign.charCodeAt(0), listWithoutDates])),
      [GREATER_THAN]: shallowQuote,
    },
    flow: {
      ...Object.fromEntries([ASTERISK, DASH, UNDERSCORE].map(sign => [sign, lineAcross])),
      [EQUALS]: { ...setextUnderline, name: 'equalsUnderline' },
      [BACKTICK]: { ...codeFenced, name: 'backtickFence' },
      [TILDE]: tildeFence,
    },
    disable: { null: ['blockQuote', 'codeFenced', 'list', 'setextUnderline', 'thematicBreak'] },
  }
}
