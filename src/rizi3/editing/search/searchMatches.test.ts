import { getSchema, Node } from '@tiptap/core'
import { StarterKit } from '@tiptap/starter-kit'
import { expect, test } from 'vitest'
import { searchFor } from './searchMatches.ts'

const Mention = Node.create({
  name: 'mention',
  group: 'inline',
  inline: true,
  atom: true,
  addAttributes: () => ({ id: {}, label: { default: '' } }),
})
const schema = getSchema([StarterKit, Mention])

/** A line of text with "/" for a line break and "@Name" for a mention. */
function line(text: string) {
  const parts = text.split(/(\/|@\w+)/).filter(Boolean)
  return schema.node(
    'paragraph',
    null,
    parts.map(part => {
      if (part === '/') return schema.node('hardBreak')
      return part.startsWith('@') ? schema.node('mention', { id: part.slice(1) }) : schema.text(part)
    }),
  )
}

test.each<[term: string, text: string, found: string[]]>([
  ['ab', 'xABx aab', ['AB', 'ab']],
  ['a', 'İa', ['a']],
  ['i', 'Iİi', ['I', 'İ', 'i']],
  ['istanbul', 'İSTANBUL', ['İSTANBUL']],
  ['a.c', 'abc a.c', ['a.c']],
  ['é', 'eéÉ', ['é', 'É']],
  ['日本', '日本語', ['日本']],
  ['ab', 'a/b ab', ['ab']],
  ['  ', 'a  b', []],
  ['@an', 'hi @Anna an', ['@Anna']],
])('searching "%s" in "%s"', (term, text, found) => {
  const quote = schema.node('blockquote', null, [line('-'), line(text)])
  const doc = schema.node('doc', null, [line('-'), quote])
  const results = searchFor(term)(doc)
  const read = (from: number, to: number) =>
    doc.textBetween(from, to, '', leaf => (leaf.type.name === 'mention' ? `@${leaf.attrs.id}` : ''))
  expect(results.map(({ from, to }) => read(from, to))).toEqual(found)
  expect(results.map(result => result.isAtom)).toEqual(found.map(each => each.startsWith('@')))
})
