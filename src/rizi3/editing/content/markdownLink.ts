/** A Markdown link, or its text alone where there is no address, or a press on it would run something. */
export function markdownLink(text: string, address: unknown): string {
  const written = String(address ?? '')
  return !written.trim() || runsScript(written) ? text : `[${text}](${markdownAddress(written)})`
}

/** An address as it stands between the parentheses of a link or picture. */
export function markdownAddress(address: string): string {
  const codes: Record<string, string> = { '(': '%28', ')': '%29' }
  return address.trim().replace(/[\s()<>]/g, sign => codes[sign] ?? encodeURIComponent(sign))
}

/** Text between the brackets of a link or picture. */
export function inBrackets(text: unknown): string {
  return String(text ?? '').replace(/[\\[\]]/g, '\\$&')
}

function runsScript(address: string): boolean {
  try {
    return /^(javascript|vbscript|data):$/.test(new URL(address).protocol)
  } catch {
    return false
  }
}
