import { Extension, InputRule, type InputRuleFinder, type Mark, wrappingInputRule } from '@tiptap/core'
import type { Schema } from '@tiptap/pm/model'

/** Turns what is typed into lists, formulas and strong text, beside what Tiptap's own rules know. */
export const ExtraInputRules = Extension.create({
  name: 'extraInputRules',

  addInputRules() {
    const { schema } = this.editor
    const { bulletList, katex, katexBlock } = schema.nodes
    const { bold, italic } = schema.marks
    return [
      // The dots that Chinese and Japanese keyboards have.
      ...(bulletList ? [wrappingInputRule({ find: /^[・·]\s$/, type: bulletList })] : []),
      ...(katexBlock || katex ? [formula(/^\$\$\s$/, katexBlock ? 'createBlockKatex' : 'createKatex')] : []),
      ...(katex ? [formula(/^\$\s$/, 'createKatex')] : []),
      ...(bold && italic ? [boldItalic(schema)] : []),
    ]
  },
})

type CreateFormula = (attributes: object, asksHost: boolean) => boolean

function formula(find: RegExp, command: 'createKatex' | 'createBlockKatex'): InputRule {
  return new InputRule({
    find,
    handler({ range, commands }) {
      commands.deleteRange(range)
      const create = (commands as unknown as Record<string, CreateFormula>)[command]
      create({}, true)
    },
  })
}

function boldItalic(schema: Schema): InputRule {
  return new InputRule({
    find: /(?:\*\*\*|___)(?!\s)([^*_]+)(?:\*\*\*|___)(\s*)$/,
    handler({ state, range, match: [, words, blanks] }) {
      const looks = [schema.marks.bold.create(), schema.marks.italic.create()]
      state.tr.replaceWith(range.from, range.to, schema.text(words + blanks, looks))
      // Writing goes on as before.
      for (const look of looks) state.tr.removeStoredMark(look)
    },
  })
}

/** Lets the signs of a mark, such as "**", stand behind a line break, and behind Chinese and Japanese text. */
export function withSignsBehindBreaks(mark: Mark): Mark {
  return mark.extend({
    addInputRules() {
      const rules: InputRule[] = this.parent?.() ?? []
      for (const rule of rules) if (rule.find instanceof RegExp) rule.find = findSigns(rule.find)
      return rules
    },
  })
}

/** The letter before the signs in text that has no blanks. A single star there multiplies: `长*宽*高`. */
const UNSPACED = /[\u2010-\u203b\u3000-\u9fff\uff00-\uffef](?=(\*\*|~~|==)((?!\1).)+\1$)/

/**
 * Leaves out what an expression matches before its first group. Tiptap refuses a match that holds more than text, such as
 * the line break or the mention before the signs.
 */
export function findSigns(expression: RegExp): InputRuleFinder {
  return text => {
    // Tiptap asks for a blank there.
    const match = expression.exec(text.replace(UNSPACED, ' '))
    // Signs before a blank mark nothing: `2 * 3 * 4`.
    if (!match || /^[*_~=]+\s/.test(match[1])) return null
    return { index: text.length - match[1].length, text: match[1], replaceWith: match[2] }
  }
}
