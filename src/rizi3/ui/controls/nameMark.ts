const EAST_ASIAN = /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}ー々]+$/u

/** What stands in a person's place when there is no picture: initials, or the part of the name that people call them by. */
export function nameMark(name: string): string {
  const words = name.trim().split(/[\s·・]+/u)
  const first = [...words[0]]
  if (EAST_ASIAN.test(words[0])) {
    // A Chinese name goes on without a space, and its end is the given name; a Japanese one begins with the family's.
    return words.length > 1 ? first.slice(0, 2).join('') : first.slice(-2).join('')
  }
  const last = words.length > 1 ? [...words[words.length - 1]] : []
  return [first[0], last[0]].join('').toUpperCase()
}
