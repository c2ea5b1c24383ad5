/** A table of texts by key. */
export type Texts = Readonly<Record<string, string>>

export const LANGUAGES = ['en', 'zh', 'ja'] as const

/**
 * What is missing in the texts: a key that the code asks for, or that one language has, and another lacks.
 * `asked` maps each key found in the code to the file that asks for it.
 */
export function textFaults(
  texts: Readonly<Record<string, Texts>>,
  asked: ReadonlyMap<string, string>,
): string[] {
  const keys = new Set([
    ...LANGUAGES.flatMap(language => Object.keys(texts[language] ?? {})),
    ...asked.keys(),
  ])
  return [...keys].sort().flatMap(key => {
    const missing = LANGUAGES.filter(language => !texts[language]?.[key])
    if (!missing.length) return []
    const where = asked.get(key)
    return [`The text ${key} is missing in ${missing.join(', ')}${where ? ` (asked for in ${where})` : ''}`]
  })
}

/**
 * What `translate` is asked for, and what looks like the key of a text wherever else it stands. The names of the desktop
 * update's settings look like one, too.
 */
const KEYS =
  /\btranslate\(\s*'([^']+)'|'((?:memo|common)\.(?!desktopUpdate)[\w.]*\w|[\w.]+\.(?:label|title|placeholder))'/g

/** The keys that a source text names. Keys put together at run time are found by their language files. */
export function keysAskedFor(source: string): string[] {
  return [...source.matchAll(KEYS)].map(match => match[1] ?? match[2])
}
