import type { Contact } from '../../shell/services/contacts.ts'

/** Lower ranks first. Whoever is found only by similar letters comes after everybody else. */
const PRIORITY = {
  exact: 0,
  prefix: 1,
  contains: 2,
  spelling: 3,
  initials: 4,
  fuzzyNear: 5,
  fuzzyRelated: 6,
  fuzzy: 7,
} as const

const FUZZY_MIN_CHARS = 2
const FUZZY_MAX_DISTINCT = 16
/** How much of a long query must occur in a name. */
const FUZZY_OVERLAP = 0.8
const FUZZY_MAX_DISTANCE = 3
const FUZZY_NEAR_DISTANCE = 1

interface Match {
  person: Contact
  priority: number
  distance?: number
}

/** One name of a person, as `SearchInfo` spells it. */
interface SpelledName {
  text?: string
  completeSpelling?: string
  initialString?: string
  pinyinLocationString?: string
  reverseInitialString?: string
}

/** The people who match what was typed, best match first. An empty query lists everybody. */
export function rankMentionCandidates(query: string, people: readonly Contact[]): Contact[] {
  if (!query) return people.toSorted(byUpdate)
  const direct: Match[] = []
  const fuzzy: Match[] = []
  const matchFuzzily = createFuzzyMatcher(query)
  const words = query.toLowerCase().split(' ').filter(Boolean)
  for (const person of people) {
    const match = matchMentionCandidate(words, query, person)
    const near = match ? null : matchFuzzily?.(person)
    if (match) direct.push(match)
    else if (near) fuzzy.push(near)
  }
  const byRank = (one: Match, other: Match) =>
    one.priority - other.priority ||
    (one.distance ?? 0) - (other.distance ?? 0) ||
    byUpdate(one.person, other.person)
  return [...direct.sort(byRank), ...fuzzy.sort(byRank)].map(({ person }) => person)
}

function byUpdate(one: Contact, other: Contact): number {
  return (other.searchInfo?.updateTime ?? 0) - (one.searchInfo?.updateTime ?? 0)
}

function matchMentionCandidate(words: readonly string[], query: string, person: Contact): Match | null {
  const { label, searchInfo: info } = person
  const priority = info
    ? (matchPinyinTier(words, query, {
        text: info.alias,
        completeSpelling: info.aliasCompleteSpelling,
        initialString: info.aliasinitialString,
        pinyinLocationString: info.aliasPinyinLocationString,
        reverseInitialString: info.aliasReverseInitialString,
      }) ??
      matchPinyinTier(words, query, {
        text: info.name,
        completeSpelling: info.nameCompleteSpelling,
        initialString: info.nameinitialString,
        pinyinLocationString: info.namePinyinLocationString,
        reverseInitialString: info.nameReverseInitialString,
      }))
    : matchText([query.toLowerCase()], query, label, PRIORITY.contains)
  return priority === undefined ? null : { person, priority }
}

/** How well one name matches: by its characters, by their pinyin, or by the initials of that. */
export function matchPinyinTier(
  words: readonly string[],
  query: string,
  { text, completeSpelling, initialString, pinyinLocationString, reverseInitialString }: SpelledName,
): number | undefined {
  const byText = text ? matchText(words, query, text, PRIORITY.contains) : undefined
  if (byText !== undefined) return byText
  const spelling = completeSpelling?.toLowerCase()
  const letters = words.map(joinSyllables)
  const beginsSyllable = (word: string) => beginsAtSyllable(spelling!, word, pinyinLocationString)
  if (spelling && letters.every(beginsSyllable))
    return matchText(letters, joinSyllables(query), spelling, PRIORITY.spelling)
  if (!initialString) return undefined
  const initials = `${initialString}|${reverseInitialString ?? ''}`.toLowerCase()
  return letters.every(word => initials.includes(word)) ? PRIORITY.initials : undefined
}

function matchText(
  words: readonly string[],
  query: string,
  text: string,
  otherwise: number,
): number | undefined {
  const lower = text.toLowerCase()
  if (!words.every(word => lower.includes(word))) return undefined
  const wanted = query.toLowerCase()
  if (withoutBlanks(lower) === withoutBlanks(wanted)) return PRIORITY.exact
  return lower.startsWith(withoutBlanks(wanted)) || lower.startsWith(wanted) ? PRIORITY.prefix : otherwise
}

const withoutBlanks = (text: string) => text.replace(/\s/g, '')

/** Windows parts the syllables of what is being composed: "chen'mei". */
const joinSyllables = (text: string) => text.replace(/\b'\b/g, '')

/** Whether the word occurs in a spelling from the start of a syllable on. "ing" doesn't find 陈美玲. */
function beginsAtSyllable(spelling: string, word: string, locations?: string): boolean {
  let at = spelling.indexOf(word)
  if (at <= 0 || !locations) return at >= 0
  const characterAt = locations.split(',')
  while (at >= 0 && characterAt[at] === characterAt[at - 1]) at = spelling.indexOf(word, at + 1)
  return at >= 0
}

/** Finds names that share most of the query's characters, for queries with a slip in them. */
function createFuzzyMatcher(query: string) {
  const wanted = withoutBlanks(query.toLowerCase())
  const characters = [...wanted]
  const counts = new Map<string, number>()
  for (const character of characters) counts.set(character, (counts.get(character) ?? 0) + 1)
  if (
    characters.length < FUZZY_MIN_CHARS ||
    counts.size < FUZZY_MIN_CHARS ||
    counts.size > FUZZY_MAX_DISTINCT
  )
    return undefined
  const total = characters.length
  const required = total >= 5 ? Math.round(total * FUZZY_OVERLAP) : total

  return (person: Contact): Match | null => {
    const { searchInfo: info, label } = person
    const fields = info
      ? [info.alias, info.aliasCompleteSpelling, info.name, info.nameCompleteSpelling]
      : [label]
    for (const field of fields) {
      const text = withoutBlanks(field?.toLowerCase() ?? '')
      if (!text || Math.abs(text.length - total) > FUZZY_MAX_DISTANCE) continue
      if (overlap(counts, text) < required) continue
      const distance = levenshteinDistance(wanted, text)
      if (distance > FUZZY_MAX_DISTANCE) continue
      const isRelated = text.includes(wanted) || wanted.includes(text)
      const priority =
        distance <= FUZZY_NEAR_DISTANCE
          ? PRIORITY.fuzzyNear
          : isRelated
            ? PRIORITY.fuzzyRelated
            : PRIORITY.fuzzy
      return { person, priority, distance }
    }
    return null
  }
}

function overlap(counts: ReadonlyMap<string, number>, text: string): number {
  let shared = 0
  for (const [character, count] of counts) {
    let found = 0
    for (let at = text.indexOf(character); at >= 0 && found < count; at = text.indexOf(character, at + 1))
      found++
    shared += found
  }
  return shared
}

/** How many characters must be inserted, deleted or replaced to make one text the other. Blanks and case don't count. */
export function levenshteinDistance(one: string, other: string): number {
  const from = [...one.toLowerCase().replaceAll(' ', '')]
  const to = [...other.toLowerCase().replaceAll(' ', '')]
  let row = Array.from({ length: to.length + 1 }, (_, at) => at)
  for (const [at, character] of from.entries()) {
    const next = [at + 1]
    for (const [column, target] of to.entries())
      next.push(Math.min(next[column] + 1, row[column + 1] + 1, row[column] + (character === target ? 0 : 1)))
    row = next
  }
  return row[to.length]
}
