const BULLETS: Readonly<Record<string, string>> = { disc: '•', circle: '◦', square: '▪', none: '' }

const ROMAN: readonly (readonly [number, string])[] = [
  [1000, 'm'],
  [900, 'cm'],
  [500, 'd'],
  [400, 'cd'],
  [100, 'c'],
  [90, 'xc'],
  [50, 'l'],
  [40, 'xl'],
  [10, 'x'],
  [9, 'ix'],
  [5, 'v'],
  [4, 'iv'],
  [1, 'i'],
]

export function bulletListMarkerText(style: string): string {
  return BULLETS[style] ?? BULLETS.disc
}

/** The number of an item as its list style writes it. */
export function orderedListMarkerText(number: number, style: string): string {
  if (style === 'none') return ''
  const text = numberText(number, style.replace(/^(lower|upper)-/, ''))
  return `${style.startsWith('upper-') ? text.toUpperCase() : text}.`
}

function numberText(number: number, system: string): string {
  if (number > 0 && (system === 'alpha' || system === 'latin')) return letters(number)
  if (number > 0 && number < 4000 && system === 'roman') {
    let rest = number
    return ROMAN.map(([value, sign]) => {
      const times = Math.floor(rest / value)
      rest %= value
      return sign.repeat(times)
    }).join('')
  }
  return String(number)
}

/** a to z, then aa, ab … */
function letters(number: number): string {
  const last = String.fromCharCode(97 + ((number - 1) % 26))
  return number > 26 ? letters(Math.floor((number - 1) / 26)) + last : last
}

/** Writes the markers of lists as text: programs that print or draw HTML place the browser's own in many ways. */
export function materializeListMarkers(element: Element): void {
  const lists = [...element.querySelectorAll<HTMLOListElement | HTMLUListElement>('ol, ul')]
    .filter(list => !list.matches('[data-type="taskList"], .subpage-index *'))
    // Read before any is written: each look at a changed page lays it out anew.
    .map(list => {
      const { paddingInlineStart, listStyleType } = getComputedStyle(list)
      return { list, paddingInlineStart, listStyleType }
    })
  for (const { list, paddingInlineStart, listStyleType } of lists) {
    const first = list instanceof HTMLOListElement ? list.start : null
    const items = [...list.children].filter(each => each.tagName === 'LI') as HTMLElement[]
    const markers = items.map((_item, at) =>
      first === null
        ? bulletListMarkerText(listStyleType || 'disc')
        : orderedListMarkerText(first + at, listStyleType || 'decimal'),
    )
    // Long numbers need more room than the list leaves for them.
    const longest = markers.reduce((most, { length }) => Math.max(most, length), 0)
    const padding = `max(${paddingInlineStart}, ${longest}ch + 0.5em)`
    Object.assign(list.style, { paddingInlineStart: '0', listStyle: 'none' })
    for (const [at, item] of items.entries()) {
      if (item.dataset.exportMarkerFixed) continue
      item.dataset.exportMarkerFixed = '1'
      Object.assign(item.style, {
        position: 'relative',
        paddingInlineStart: padding,
        boxSizing: 'border-box',
      })
      const marker = document.createElement('span')
      marker.dataset.exportMarker = '1'
      marker.textContent = markers[at]
      marker.style.cssText = `position:absolute;inset-block-start:0;inset-inline-start:0;width:${padding};box-sizing:border-box;padding-inline-end:0.4em;text-align:end;color:currentColor;line-height:inherit;white-space:nowrap;user-select:none;pointer-events:none`
      item.prepend(marker)
    }
  }
}
