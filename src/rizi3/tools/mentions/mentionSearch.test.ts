import { pinyin } from 'pinyin-pro'
import { expect, test } from 'vitest'
import { type Contact, setContacts } from '../../shell/services/contacts.ts'
import { loadTools } from '../../ui/onDemand.ts'
import { levenshteinDistance, rankMentionCandidates } from './mentionSearch.ts'
import { getSpelledContacts, spell } from './spelledContacts.ts'

const person = (label: string, updateTime = 0): Contact => {
  const syllables = pinyin(label, { toneType: 'none', type: 'array', surname: 'head', v: true })
  const searchInfo = /\p{Script=Han}/u.test(label)
    ? { searchInfo: { ...spell(label, syllables), updateTime } }
    : {}
  return { id: label, label, avatar: '', ...searchInfo }
}

const people = ['Anna Lindqvist', '陈美玲', '曾伟', '单雪', '欧阳修文', '吕思远', 'Li Chen'].map(name =>
  person(name),
)

test.each([
  ['', ['Anna Lindqvist', '陈美玲', '曾伟', '单雪', '欧阳修文', '吕思远', 'Li Chen']],
  ['陈', ['陈美玲']],
  ['chen', ['陈美玲', 'Li Chen']],
  ['meiling', ['陈美玲']],
  ['ing', []],
  ['cml', ['陈美玲']],
  ['mlc', ['陈美玲']],
  ["chen'mei", ['陈美玲']],
  ["c'm'l", ['陈美玲']],
  ['zeng', ['曾伟']],
  ['shan', ['单雪']],
  ['oyxw', ['欧阳修文']],
  ['lv', ['吕思远']],
  ['ANNA', ['Anna Lindqvist']],
  ['annalindqv', ['Anna Lindqvist']],
  ['lsiyaun', ['吕思远']],
])('"%s" finds %j', (query, names) => {
  expect(rankMentionCandidates(query, people).map(({ label }) => label)).toEqual(names)
})

test('whoever was in touch last comes first, and an alias before the name', () => {
  const nicknamed: Contact = {
    ...person('李雷'),
    searchInfo: { ...person('李雷').searchInfo, alias: '小明' },
  }
  const list = [person('王明', 1), person('张明', 5), nicknamed]
  expect(rankMentionCandidates('明', list).map(({ label }) => label)).toEqual(['张明', '王明', '李雷'])
  expect(rankMentionCandidates('小明', list).map(({ label }) => label)).toEqual(['李雷'])
  expect(rankMentionCandidates('', list).map(({ label }) => label)).toEqual(['张明', '王明', '李雷'])
})

test('the edit distance leaves out blanks and case', () => {
  expect(levenshteinDistance('An na', 'anna')).toBe(0)
  expect(levenshteinDistance('kitten', 'sitting')).toBe(3)
})

test('Chinese names are spelled before anybody writes "@"', async () => {
  setContacts([{ id: 'zeng', label: '曾伟', avatar: '' }])
  loadTools()
  await expect.poll(() => rankMentionCandidates('zeng', getSpelledContacts())).toHaveLength(1)
})
