import { autolink, definition, labelEnd } from 'micromark-core-commonmark'
import type { Code, Construct, Effects, Extension, Point } from 'micromark-util-types'
import { fullAddressTarget } from '../../../editing/links/openLink.ts'
import { beginningWhere } from './beginningWhere.ts'

const [PARENTHESIS, LESS_THAN, BRACKET, CLOSING_BRACKET] = [40, 60, 91, 93]

/** The first letters tell where an address leads. Pictures may be written out in theirs. */
const ADDRESS = /\s*<?([^\s<>()]{0,2000})/y
const DEFINITION = /\[((?:\\.|[^\\[\]]){1,999})\]:/y
/** Brackets around a picture are always Markdown: without an address, the picture alone is left. */
const PICTURE = /!\[[^[\]]*\]\(https?:[^()\s]*\)$/i

/**
 * A micromark extension for links, pictures and definitions whose address leads somewhere, if only to a heading of the text:
 * `[Install](#install)`. Other brackets are text: `handlers[type](event)`, `vector<std::string>`, and the names before the
 * lines of a chat.
 */
export function realLinks(text: string): Extension {
  const isAddressAt = (offset: number) => {
    const address = matchAt(ADDRESS, text, offset)![1]
    // Most words end here: URL takes long to refuse one.
    if (!/[:@]|^www\./i.test(address)) return false
    return fullAddressTarget(address) !== null || /^(memo:\/\/|data:image\/|blob:)/i.test(address)
  }
  const names = repeatedLabels(text)
  const isDefinitionAt = ({ offset }: Point) => {
    const label = matchAt(DEFINITION, text, offset)
    return label !== null && !names.has(label[1].toLowerCase()) && isAddressAt(offset + label[0].length)
  }

  const linkEnd: Construct = {
    ...labelEnd,
    name: 'realLinkEnd',
    tokenize(effects, ok, nok) {
      const { offset } = this.now()
      const isPicture = PICTURE.test(text.slice(Math.max(0, offset - 2000), offset))
      let isText = false
      const attempt: Effects['attempt'] = (construct, found, missing) => {
        const read = effects.attempt(construct, found, missing)
        return code => {
          const address = this.now().offset + 1
          isText = code === PARENTHESIS && !isPicture && text[address] !== '#' && !isAddressAt(address)
          return isText ? missing!(code) : read(code)
        }
      }
      // Nor is it a reference that text in parentheses follows.
      const end = (code: Code) => (isText ? nok(code) : ok(code))
      return labelEnd.tokenize.call(this, { ...effects, attempt }, end, nok)
    },
  }
  return {
    text: {
      [CLOSING_BRACKET]: linkEnd,
      [LESS_THAN]: beginningWhere(autolink, 'realAutolink', ({ offset }) => isAddressAt(offset)),
    },
    contentInitial: { [BRACKET]: beginningWhere(definition, 'realDefinition', isDefinitionAt) },
    disable: { null: ['autolink', 'definition', 'labelEnd'] },
  }
}

/** What stands in brackets before several lines is who or what speaks there. */
function repeatedLabels(text: string): Set<string> {
  const labels = new Set<string>()
  const repeated = new Set<string>()
  for (const [, label] of text.toLowerCase().matchAll(/^[ \t>]*\[([^[\]\n]{1,999})\]:/gm))
    (labels.has(label) ? repeated : labels).add(label)
  return repeated
}

function matchAt(pattern: RegExp, text: string, offset: number): RegExpExecArray | null {
  pattern.lastIndex = offset
  return pattern.exec(text)
}
