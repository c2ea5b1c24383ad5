/** What stands in a person's place when there is no picture: the first letter of their name. */
export function nameMark(name: string): string {
  const [letter = ''] = name.trim()
  return letter.toUpperCase()
}
