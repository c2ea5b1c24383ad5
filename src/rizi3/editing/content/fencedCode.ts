/** Code as a block of Markdown. Its fence is longer than any inside, which would end it. */
export function fencedCode(code: string, language = ''): string {
  const ticks = code.match(/`{3,}/g) ?? []
  const fence = '`'.repeat(Math.max(3, ...ticks.map(({ length }) => length + 1)))
  return `${fence}${language}\n${code}\n${fence}`
}
