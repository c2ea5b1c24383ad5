import type { FormulaNode } from './parseFormula.ts'

/** What a formula cell holds when its value can't be computed. */
interface FormulaFailure {
  error: string
}

/** A formula that reads a failed one fails in the same way. */
class FailedOperand extends Error {
  constructor(readonly failure: FormulaFailure) {
    super(failure.error)
  }
}

export function evaluateFormula(node: FormulaNode, lookup: (fieldId: string) => unknown): unknown {
  const evaluate = (each: FormulaNode) => evaluateFormula(each, lookup)
  switch (node.kind) {
    case 'field':
      return lookup(node.fieldId)
    case 'unary':
      return node.op === '-' ? -toNumber(evaluate(node.operand)) : toNumber(evaluate(node.operand))
    case 'binary':
      return combine(node.op, evaluate(node.left), evaluate(node.right))
    case 'call': {
      const call = FUNCTIONS.get(node.name)
      if (!call) throw new Error(`Unknown function "${node.name}"`)
      return call(...node.args.map(evaluate))
    }
    default:
      return node.value
  }
}

/** The failure that an evaluation ended with. */
export function failureOf(error: unknown): FormulaFailure {
  return error instanceof FailedOperand ? error.failure : { error: 'VALUE' }
}

function combine(op: string, left: unknown, right: unknown): unknown {
  switch (op) {
    case '+':
      return toNumber(left) + toNumber(right)
    case '-':
      return toNumber(left) - toNumber(right)
    case '*':
      return toNumber(left) * toNumber(right)
    case '/':
      return toNumber(right) === 0 ? 0 : toNumber(left) / toNumber(right)
    case '%':
      return toNumber(right) === 0 ? 0 : toNumber(left) % toNumber(right)
    case '&':
      return toText(left) + toText(right)
    case '>':
      return toNumber(left) > toNumber(right)
    case '<':
      return toNumber(left) < toNumber(right)
    case '>=':
      return toNumber(left) >= toNumber(right)
    case '<=':
      return toNumber(left) <= toNumber(right)
    case '=':
    case '==':
      return isEqual(left, right)
    case '!=':
      return !isEqual(left, right)
    case '&&':
      return toBoolean(left) && toBoolean(right)
    case '||':
      return toBoolean(left) || toBoolean(right)
    default:
      throw new Error(`Unsupported operator "${op}"`)
  }
}

function isEqual(left: unknown, right: unknown): boolean {
  if (left !== '' && right !== '') {
    const [a, b] = [numberIn(left), numberIn(right)]
    if (Number.isFinite(a) && Number.isFinite(b)) return a === b
  }
  return toText(left) === toText(right)
}

/** The number that a value spells; an empty cell is 0, as is an empty list. */
function numberIn(value: unknown): number {
  const single = Array.isArray(value) && value.length <= 1 ? (value[0] ?? null) : value
  if (single !== null && typeof single === 'object') return Number.NaN
  return Number(single)
}

function checked(value: unknown): unknown {
  const error = (value as FormulaFailure | null | undefined)?.error
  if (typeof error === 'string') throw new FailedOperand({ error })
  return value
}

/** Whatever isn't a number counts as 0. */
function toNumber(value: unknown): number {
  const number = numberIn(checked(value))
  return Number.isFinite(number) ? number : 0
}

function toText(value: unknown): string {
  if (value === null || value === undefined) return ''
  if (Array.isArray(value)) return value.map(toText).join(', ')
  return typeof checked(value) === 'object' ? JSON.stringify(value) : String(value)
}

function toBoolean(value: unknown): boolean {
  if (value === 'false') return false
  return Array.isArray(value) ? value.length > 0 : Boolean(checked(value))
}

/** Rounds halves away from zero, and 1.005 to 1.01. */
function round(value: unknown, decimals: unknown): number {
  const number = toNumber(value)
  const scale = 10 ** Math.trunc(toNumber(decimals))
  const scaled = Math.abs(number) * scale
  if (!Number.isFinite(scaled)) return number
  const rounded = (Math.sign(number) * Math.round(scaled * (1 + Number.EPSILON))) / scale
  return rounded === 0 ? 0 : rounded
}

const numbers = (values: readonly unknown[]) =>
  values
    .flat()
    .filter(value => value !== null && value !== undefined && value !== '')
    .map(toNumber)
const sum = (...values: unknown[]) => numbers(values).reduce((total, value) => total + value, 0)

const FUNCTIONS: ReadonlyMap<string, (...args: unknown[]) => unknown> = new Map(
  Object.entries({
    ROUND: round,
    ABS: (value: unknown) => Math.abs(toNumber(value)),
    CEILING: (value: unknown) => Math.ceil(toNumber(value)),
    FLOOR: (value: unknown) => Math.floor(toNumber(value)),
    SUM: sum,
    AVERAGE: (...values: unknown[]) => sum(...values) / (numbers(values).length || 1),
    MIN: (...values: unknown[]) => (numbers(values).length ? Math.min(...numbers(values)) : 0),
    MAX: (...values: unknown[]) => (numbers(values).length ? Math.max(...numbers(values)) : 0),
    IF: (test: unknown, yes: unknown, no: unknown) => (toBoolean(test) ? yes : no) ?? null,
    AND: (...values: unknown[]) => values.every(toBoolean),
    OR: (...values: unknown[]) => values.some(toBoolean),
    NOT: (value: unknown) => !toBoolean(value),
    CONCAT: (...values: unknown[]) => values.map(toText).join(''),
    LEN: (value: unknown) => [...toText(value)].length,
    UPPER: (value: unknown) => toText(value).toUpperCase(),
    LOWER: (value: unknown) => toText(value).toLowerCase(),
    TRIM: (value: unknown) => toText(value).trim(),
  }),
)
