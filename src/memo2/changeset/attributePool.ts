export type PoolEntry = [name: string, value: string]

/** An attribute pool as it travels. */
export interface PoolData {
  numToAttrib: Record<string, PoolEntry>
  nextNum: number
}

/** The numbered attributes that a memo's changesets refer to. It only grows; equal pairs have one number. */
export class AttributePool implements PoolData {
  readonly numToAttrib: Record<string, PoolEntry> = {}
  readonly attribToNum: Record<string, number> = {}
  nextNum = 0

  constructor(data?: PoolData) {
    for (const [number, [name, value]] of Object.entries(data?.numToAttrib ?? {})) {
      this.numToAttrib[number] = [String(name), String(value)]
      this.attribToNum[`${name},${value}`] ??= Number(number)
      this.nextNum = Math.max(this.nextNum, Number(number) + 1)
    }
  }

  /** The number of this pair, which joins the pool if it is new. */
  put(name: string, value: string): number {
    const pair = `${name},${value}`
    if (this.attribToNum[pair] === undefined) {
      this.numToAttrib[this.nextNum] = [name, value]
      this.attribToNum[pair] = this.nextNum++
    }
    return this.attribToNum[pair]
  }

  /** The pairs behind a list of numbers such as "*0*1a". Numbers that the pool lacks are passed over. */
  entries(attribs: string): PoolEntry[] {
    return numbersIn(attribs).flatMap(number => {
      const entry = this.numToAttrib[number]
      return entry ? [entry] : []
    })
  }

  /** The pairs as a list of numbers such as "*0*1a". */
  write(entries: Iterable<PoolEntry>): string {
    let attribs = ''
    for (const [name, value] of entries) attribs += `*${this.put(name, value).toString(36)}`
    return attribs
  }

  toWire(): PoolData {
    return { numToAttrib: this.numToAttrib, nextNum: this.nextNum }
  }
}

function numbersIn(attribs: string): number[] {
  return attribs
    ? attribs
        .slice(1)
        .split('*')
        .map(digits => Number.parseInt(digits, 36))
    : []
}
