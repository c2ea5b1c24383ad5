/**
 * Makes lists of Word's list paragraphs. Each names its level in the style `mso-list`, which browsers don't know, and
 * begins with its marker as text.
 */
export function convertWordLists(body: HTMLElement) {
  /** The list that goes on, and those around it. */
  let open: { level: number; list: HTMLElement }[] = []
  for (const paragraph of body.querySelectorAll('p[style*="mso-list"]')) {
    const [, level] = /mso-list:[^;]*\blevel(\d+)/.exec(paragraph.getAttribute('style')!) ?? []
    const marker = paragraph.querySelector('[style*="mso-list:Ignore" i]')
    if (!level || !marker) continue
    if (paragraph.previousElementSibling !== open[0]?.list) open = []
    while (open.length > 1 && open.at(-1)!.level > Number(level)) open.pop()
    let around = open.at(-1)
    if (!around || around.level < Number(level)) {
      const list = body.ownerDocument.createElement(/^\s*\w+[.)]/.test(marker.textContent) ? 'ol' : 'ul')
      if (around) around.list.lastElementChild!.append(list)
      else paragraph.before(list)
      around = { level: Number(level), list }
      open.push(around)
    }
    marker.remove()
    const item = body.ownerDocument.createElement('li')
    item.append(paragraph)
    around.list.append(item)
  }
}
