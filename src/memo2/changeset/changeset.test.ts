/*
 * Checks the changeset functions against laws that must hold for random edits, and against a few
 * fixed examples. Random steps become a valid change of a given text, and the texts that result
 * are compared by what a reader would see. A change fits only a text of its old length, so each
 * one is built from the very text that it is applied to.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { randomRuns } from '../../common/testing/randomRuns.ts'
import { AttributePool } from './attributePool.ts'
import { type AttributedText, applyTo, compose } from './compose.ts'
import { follow } from './follow.ts'
import { type Operation, operationsOver } from './operations.ts'
import { checked, identity, isIdentity, pack, unpack } from './pack.ts'
import { moveToPool, prepareForWire } from './wire.ts'

/**
 * Shared by the generators and the tests, so an attribute number means the same pair in all of
 * them.
 */
const pool = new AttributePool()

/** Attributes that two people set against each other, removals included. */
const attribs = fc
  .uniqueArray(fc.tuple(fc.constantFrom('bold', 'color', 'link'), fc.constantFrom('', 'a', 'b')), {
    // One name comes at most once in a set, because two values for it would leave unclear which
    // one holds.
    selector: ([name]) => name,
    maxLength: 2,
  })
  .map(entries => pool.write(entries))
/**
 * New text has nothing to take away, so pairs with an empty value are left out here.
 */
const insertedAttribs = attribs.map(set => pool.write(pool.entries(set).filter(([, value]) => value)))
/**
 * Includes the signs that the packed form itself uses, to show that text in the bank is never read
 * as operations.
 */
const someText = fc.string({ unit: fc.constantFrom('a', 'b', '*', '$', '|', '\n', '文'), maxLength: 8 })

type Step = { opcode: Operation['opcode']; size: number; text: string; set: string; inserted: string }
const steps = fc.array(
  fc.record<Step>({
    opcode: fc.constantFrom('+', '-', '='),
    size: fc.nat(6),
    text: someText,
    set: attribs,
    inserted: insertedAttribs,
  }),
  { maxLength: 8 },
)

/**
 * The smallest text there is: one newline without attributes.
 */
const EMPTY: AttributedText = { text: '\n', attribs: '|1+1' }

/** A change of this text that does the steps from its start on and leaves its last newline alone. */
function changeOf({ text }: AttributedText, steps: readonly Step[]): string {
  const operations: Operation[] = []
  // The place in the old text, the net growth so far and the inserted characters. An insertion
  // leaves the place as it is, since it uses up none of the old text.
  let [at, change, bank] = [0, 0, '']
  for (const { opcode, size, text: insertion, set, inserted } of steps) {
    if (opcode === '+') {
      operations.push(...operationsOver('+', insertion, inserted))
      bank += insertion
      change += insertion.length
      continue
    }
    // Stops short of the last newline. In "ab\n" a step of size 6 from the start covers just "ab",
    // and later steps cover nothing and add no operation.
    const covered = text.slice(at, Math.min(at + size, text.length - 1))
    operations.push(...operationsOver(opcode, covered, opcode === '=' ? set : ''))
    at += covered.length
    if (opcode === '-') change -= covered.length
  }
  return pack({ oldLength: text.length, newLength: text.length + change, operations, bank })
}

const textOf = (made: readonly Step[]) => applyTo(EMPTY, changeOf(EMPTY, made), pool)

/** What a reader sees: each character with its attributes, whatever their order and numbers. */
function seen(text: AttributedText, by = pool) {
  // The attributes of a text are written like operations, so a bare header lets them be unpacked
  // as a changeset. Only the operations are used.
  const { operations } = unpack(`Z:0>0${text.attribs}$`)
  // Spreads each run over its characters and sorts the pairs, so neither the split into runs nor
  // the order of attributes counts as a difference.
  const marks = operations.flatMap(({ chars, attribs }) => Array(chars).fill(by.entries(attribs).sort()))
  expect(marks.length).toBe(text.text.length)
  // Splits by UTF-16 units, the same units that the lengths count.
  return [...text.text.split('')].map((character, at) => [character, marks[at]])
}

const law = (name: string, property: fc.IProperty<[Step[], Step[], Step[]]>) =>
  test(name, () => fc.assert(property, randomRuns(1000)))
/**
 * The first list makes the starting text, the other two the changes.
 */
const threeTimes = [steps, steps, steps] as const

// In the second example "a\nb" splits after its newline: "|1+2" inserts "a\n" and "+1" inserts
// "b".
test.each<[before: AttributedText, typed: string, packed: string]>([
  [{ text: 'ab\n', attribs: '|1+3' }, 'X', 'Z:3>1+1$X'],
  [{ text: 'ab\n', attribs: '|1+3' }, 'a\nb', 'Z:3>3|1+2+1$a\nb'],
])('typing has the agreed packed form', (before, text, packed) => {
  expect(changeOf(before, [{ opcode: '+', size: 0, text, set: '', inserted: '' }])).toBe(packed)
})

law(
  'composing equals applying in turn',
  fc.property(...threeTimes, (base, first, second) => {
    const before = textOf(base)
    const one = changeOf(before, first)
    const between = applyTo(before, one, pool)
    const two = changeOf(between, second)
    const both = checked(compose(one, two, pool))
    expect(seen(applyTo(before, both, pool))).toEqual(seen(applyTo(between, two, pool)))
  }),
)

law(
  'following both ways leads to one text',
  fc.property(...threeTimes, (base, first, second) => {
    const before = textOf(base)
    const [mine, yours] = [changeOf(before, first), changeOf(before, second)]
    // The flags here and in the next line must be opposite. Where both insert at one place, mine
    // then stands ahead of yours on both ways.
    const afterMine = applyTo(applyTo(before, mine, pool), checked(follow(mine, yours, false, pool)), pool)
    const afterYours = applyTo(applyTo(before, yours, pool), checked(follow(yours, mine, true, pool)), pool)
    expect(seen(afterMine)).toEqual(seen(afterYours))
  }),
)

law(
  'a packed change reads back, also through another pool',
  fc.property(...threeTimes, (base, first, _) => {
    const before = textOf(base)
    const change = changeOf(before, first)
    expect(pack(unpack(change))).toBe(change)
    const { changeset, apool } = prepareForWire(change, pool)
    // Number 0 is taken already, so pairs get other numbers here and a change moved without
    // renumbering would mean something else.
    const elsewhere = new AttributePool({ numToAttrib: { 0: ['own', 'entry'] }, nextNum: 1 })
    const there = moveToPool(checked(changeset), new AttributePool(apool), elsewhere)
    expect(moveToPool(there, elsewhere, pool)).toBe(change)
  }),
)

law(
  'changing nothing changes nothing',
  fc.property(...threeTimes, (base, first, _) => {
    const before = textOf(base)
    const change = changeOf(before, first)
    const nothing = identity(before.text.length)
    expect(isIdentity(nothing)).toBe(true)
    expect(applyTo(before, nothing, pool)).toEqual(before)
    expect(compose(nothing, change, pool)).toBe(change)
    expect(follow(nothing, change, false, pool)).toBe(change)
    // Nothing has no insertions, so the flag makes no difference.
    expect(isIdentity(follow(change, nothing, true, pool))).toBe(true)
  }),
)

test('the later insertion at one place goes where the flag says', () => {
  const [mine, yours] = ['Z:1>1+1$m', 'Z:1>1+1$y']
  // Yours makes "y\n" first. With true, "m" goes in before the "y", with false the "y" is kept and
  // "m" follows it.
  const after = (first: boolean) =>
    applyTo(applyTo(EMPTY, yours, pool), follow(yours, mine, first, pool), pool)
  expect([after(true).text, after(false).text]).toEqual(['my\n', 'ym\n'])
})

// In turn: no changeset at all, a bank too short, a bank too long, a newline claimed but not
// there, a keep beyond the end, and two deletions where the header allows one.
test.each(['hello', 'Z:3>1+1$', 'Z:3>1+1$X\n', 'Z:3>1|1+1$X', 'Z:3>0=5$', 'Z:3<1-2$'])(
  '%j is refused',
  packed => {
    expect(() => checked(packed)).toThrow()
  },
)
