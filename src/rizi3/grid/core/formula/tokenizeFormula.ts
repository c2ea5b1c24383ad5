export type TokenType = 'field' | 'string' | 'number' | 'ident' | 'lparen' | 'rparen' | 'comma' | 'op' | 'eof'

export interface Token {
  type: TokenType
  /** The token's text: of a string what it spells, of a field its id. */
  value: string
  /** Where it starts in the formula. */
  pos: number
}

/** A formula that can't be read. */
export class FormulaError extends Error {
  constructor(
    message: string,
    readonly pos: number,
  ) {
    super(message)
  }
}

const SINGLE: Readonly<Record<string, TokenType>> = { '(': 'lparen', ')': 'rparen', ',': 'comma' }
const BLANK = /[ \t\n\r]+/y
const STRING = /"((?:\\[\s\S]|[^"\\])*)"/y
const NUMBER = /[0-9][0-9.]*/y
const IDENT = /[A-Za-z_][A-Za-z0-9_]*/y
const OPERATOR = />=|<=|==|!=|&&|\|\||[><=+\-&*/%]/y

export function tokenizeFormula(text: string): Token[] {
  const tokens: Token[] = []
  let pos = 0
  const match = (pattern: RegExp) => {
    pattern.lastIndex = pos
    return pattern.exec(text)
  }
  const take = (type: TokenType, length: number, value = text.slice(pos, pos + length)) => {
    tokens.push({ type, value, pos })
    pos += length
  }

  while (pos < text.length) {
    const blank = match(BLANK)
    if (blank) {
      pos += blank[0].length
      continue
    }
    const char = text[pos]
    if (char === '{') {
      const end = text.indexOf('}', pos)
      if (end < 0) throw new FormulaError('Unclosed field reference', pos)
      take('field', end + 1 - pos, text.slice(pos + 1, end).trim())
    } else if (char === '"') {
      const string = match(STRING)
      if (!string) throw new FormulaError('Unclosed string', pos)
      take('string', string[0].length, string[1].replace(/\\([\s\S])/g, '$1'))
    } else if (SINGLE[char]) {
      take(SINGLE[char], 1)
    } else {
      const number = match(NUMBER)
      const ident = match(IDENT)
      const operator = match(OPERATOR)
      if (number) take('number', number[0].length)
      else if (ident) take('ident', ident[0].length)
      else if (operator) take('op', operator[0].length)
      else throw new FormulaError(`Unexpected character "${char}"`, pos)
    }
  }
  return [...tokens, { type: 'eof', value: '', pos }]
}
