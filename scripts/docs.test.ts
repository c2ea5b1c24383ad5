import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { MemoCommand } from '../src/memo2/commands.ts'

import { EVENTS_DOCUMENT, hostEventsDocument } from './hostEvents.ts'

const read = (file: string) => readFileSync(file, 'utf8')

test('the list of events is up to date (npm run docs)', () => {
  expect(read(EVENTS_DOCUMENT)).toBe(hostEventsDocument())
})

test('every event says what its payload holds', () => {
  const events = read(EVENTS_DOCUMENT).split('## Types')[0]
  const empty =
    /^(?!\/\*\* See ).*\n('?[\w.]+'?: (?:(?:Readonly<)?Record<string, unknown>>?|unknown|object)$|.*\b(?:question|reply): (?:unknown|object|Question)\b.*)/gm
  expect([...events.matchAll(empty)].map(([, event]) => event)).toEqual([])
})

test('every type that an event uses is written out', () => {
  const code = read(EVENTS_DOCUMENT)
    .split('```ts')
    .slice(1)
    .map(part => part.split('```')[0])
    .join('')
    .replaceAll(/\/\*[\s\S]*?\*\/|'[^'\n]*'|^\w+(?=:)/gm, '')
  const described = new Set([...code.matchAll(/^(?:interface|type) (\w+)/gm)].map(([, name]) => name))
  const elsewhere =
    /^(Blob|File|HTMLElement|JSONContent|Range|Exclude|Extract|Omit|Partial|Pick|Readonly|Record|Required|Data|Fields|Kind)$/
  const used = new Set(code.match(/\b[A-Z]\w+/g))
  expect([...used].filter(name => !described.has(name) && !elsewhere.test(name))).toEqual([])
})

test('the reference names every command of the host', () => {
  const sources = ['src/rizi3/app/hostCommands/commands.ts', 'src/rizi3/app/layout/layoutCommands.ts']
  const features = readdirSync('src/rizi3', { recursive: true, encoding: 'utf8' })
    .filter(file => /[\\/]feature\.ts$/.test(file))
    .map(file => `src/rizi3/${file}`)
  const commands = [...sources, ...features]
    .map(read)
    .flatMap(
      text =>
        text.slice(text.search(/hostCommands: |COMMANDS: /)).match(/(?<=')editor\.[\w.]+(?='[:(])/g) ?? [],
    )
  expect(commands.length).toBeGreaterThan(40)
  const reference = read('docs/memo.md')
  expect(commands.filter(command => !reference.includes(`\`${command}\``))).toEqual([])
})

test('the reference of panels names every event of databases', () => {
  const names = new Set(read(EVENTS_DOCUMENT).match(/editor\.grid\.[\w.]+/g))
  expect(names.size).toBeGreaterThan(20)
  const reference = read('docs/database-panels.md')
  expect([...names].filter(name => !reference.includes(`\`${name}\``))).toEqual([])
})

test('the reference names every command of older memos', () => {
  const table = read('docs/small-pages.md')
  const named = [...table.matchAll(/^\| (3\d{3}(?:(?:, | to )3\d{3})*) \|/gm)].flatMap(([, numbers]) => {
    const [first, last] = numbers.split(' to ').map(Number)
    return last
      ? Array.from({ length: last - first + 1 }, (_, at) => first + at)
      : numbers.split(', ').map(Number)
  })
  expect(Object.values(MemoCommand).filter(command => !named.includes(command))).toEqual([])
})
