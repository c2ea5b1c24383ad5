import { math } from 'micromark-extension-math'
import type { Code, Construct, Extension } from 'micromark-util-types'
import { isInlineFormula } from '../../../blocks/math/isInlineFormula.ts'

/**
 * Formulas between dollar signs. A dollar sign that begins none is plain text while Markdown is parsed, so marks and
 * links between two prices stay what they are.
 */
export function mathSyntax(): Extension {
  const { flow, text } = math()
  const [[dollar, construct]] = Object.entries(text!) as [string, Construct][]
  return { flow, text: { [dollar]: onlyFormulas(construct) } }
}

const characterOf = (code: Code) => (code !== null && code > 0 ? String.fromCharCode(code) : '')

function onlyFormulas(construct: Construct): Construct {
  return {
    ...construct,
    tokenize(effects, ok, nok) {
      const start = this.now()
      const before = characterOf(this.previous)
      const check = (next: Code) => {
        const [, fence, formula] = /^(\$+)(.*)\1$/s.exec(this.sliceSerialize({ start, end: this.now() }))!
        const isFormula =
          fence.length > 1 ? formula.trim() !== '' : isInlineFormula(formula, before, characterOf(next))
        return isFormula ? ok(next) : nok(next)
      }
      return construct.tokenize.call(this, effects, check, nok)
    },
  }
}
