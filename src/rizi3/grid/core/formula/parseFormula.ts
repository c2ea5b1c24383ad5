import { FormulaError, type Token, type TokenType, tokenizeFormula } from './tokenizeFormula.ts'

export type FormulaNode =
  | { kind: 'num'; value: number }
  | { kind: 'str'; value: string }
  | { kind: 'bool'; value: boolean }
  | { kind: 'field'; fieldId: string }
  | { kind: 'unary'; op: string; operand: FormulaNode }
  | { kind: 'binary'; op: string; left: FormulaNode; right: FormulaNode }
  | { kind: 'call'; name: string; args: FormulaNode[] }

/** From the loosest to the tightest; all of them take what stands to their left first. */
const LEVELS: readonly (readonly string[])[] = [
  ['||'],
  ['&&'],
  ['>', '<', '>=', '<=', '=', '==', '!='],
  ['+', '-', '&'],
  ['*', '/', '%'],
]

/** Reads a formula such as `ROUND({fieldId} * 2, 1)`. */
export function parseFormula(text: string): FormulaNode {
  const tokens = tokenizeFormula(text)
  let at = 0
  const is = (type: TokenType) => tokens[at].type === type
  const unexpected = ({ type, value, pos }: Token) =>
    new FormulaError(`Unexpected "${type === 'eof' ? 'end of formula' : value}"`, pos)

  function closeParenthesis() {
    if (!is('rparen')) throw new FormulaError('Expected ")"', tokens[at].pos)
    at++
  }

  function binary(level = 0): FormulaNode {
    if (level === LEVELS.length) return unary()
    let left = binary(level + 1)
    while (is('op') && LEVELS[level].includes(tokens[at].value)) {
      const op = tokens[at++].value
      left = { kind: 'binary', op, left, right: binary(level + 1) }
    }
    return left
  }

  function unary(): FormulaNode {
    const { type, value: op } = tokens[at]
    if (type !== 'op' || (op !== '-' && op !== '+')) return atom()
    at++
    return { kind: 'unary', op, operand: unary() }
  }

  function atom(): FormulaNode {
    const token = tokens[at++]
    const { type, value, pos } = token
    switch (type) {
      case 'number': {
        const number = Number(value)
        if (!Number.isFinite(number)) throw new FormulaError(`Invalid number "${value}"`, pos)
        return { kind: 'num', value: number }
      }
      case 'string':
        return { kind: 'str', value }
      case 'field':
        if (!value) throw new FormulaError('Empty field reference', pos)
        return { kind: 'field', fieldId: value }
      case 'lparen': {
        const inner = binary()
        closeParenthesis()
        return inner
      }
      case 'ident':
        return named(token)
      default:
        throw unexpected(token)
    }
  }

  function named({ value, pos }: Token): FormulaNode {
    const name = value.toUpperCase()
    if (name === 'TRUE' || name === 'FALSE') return { kind: 'bool', value: name === 'TRUE' }
    if (!is('lparen')) throw new FormulaError(`Unknown name "${value}" (did you mean {fieldId}?)`, pos)
    at++
    const args: FormulaNode[] = []
    if (!is('rparen')) {
      args.push(binary())
      while (is('comma')) {
        at++
        args.push(binary())
      }
    }
    closeParenthesis()
    return { kind: 'call', name, args }
  }

  const root = binary()
  if (!is('eof')) throw unexpected(tokens[at])
  return root
}

/** The ids of all fields that a formula reads. */
export function formulaFields(node: FormulaNode): string[] {
  switch (node.kind) {
    case 'field':
      return [node.fieldId]
    case 'unary':
      return formulaFields(node.operand)
    case 'binary':
      return [...formulaFields(node.left), ...formulaFields(node.right)]
    case 'call':
      return node.args.flatMap(formulaFields)
    default:
      return []
  }
}
