/** Plain text for HTML, which shows several spaces as one, and none at the ends of a line. Line ends are left as they are. */
export function textAsHtml(text: string): string {
  const escaped = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
  return escaped.replaceAll('\t', '    ').replace(/ (?= )|^ | $/gm, '&nbsp;')
}
