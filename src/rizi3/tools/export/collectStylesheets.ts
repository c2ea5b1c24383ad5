import { bytesToBase64 } from '../../../common/base64.ts'
import { styleRoot } from '../../ui/styleRoot.ts'

/**
 * The CSS that a memo needs, as one text. In a shadow root the document's own sheets don't apply, but the theme and the
 * fonts stand there.
 */
export async function collectDocumentStylesheets(): Promise<string> {
  const page = styleRoot()
  const ofTheme = [...document.head.querySelectorAll('style[data-group]')]
  const elements = [
    ...(page instanceof ShadowRoot ? ofTheme : []),
    ...page.querySelectorAll('style, link[rel~="stylesheet"]'),
  ] as (HTMLStyleElement | HTMLLinkElement)[]
  const imports: string[] = []
  const sheets = elements.flatMap(element => {
    if (element.closest('[data-export]')) return []
    if (element instanceof HTMLStyleElement) return element.textContent?.trim() ? [element.textContent] : []
    try {
      return [...element.sheet!.cssRules].map(rule => rule.cssText)
    } catch (error) {
      console.warn('无法访问样式表规则:', error)
      imports.push(`@import url("${encodeURI(decodeURI(element.href))}");`)
      return []
    }
  })
  // Browsers ignore an import that comes after a rule.
  return [...imports, await embedFonts(sheets.map(withWholeAddresses).join('\n'))].join('\n')
}

/** Puts the fonts that the page has used into the text, and leaves out the others. */
async function embedFonts(css: string): Promise<string> {
  const nameOf = (family: string) => family.replace(/['"]/g, '').trim()
  const used = [...document.fonts].filter(font => font.status === 'loaded').map(font => nameOf(font.family))
  const faces = css.match(/@font-face\s*\{[^}]*\}/g) ?? []
  const embedded = new Map<string, string>()
  await Promise.all(
    faces.map(async face => {
      const isUsed = used.includes(nameOf(/font-family:([^;}]*)/.exec(face)?.[1] ?? ''))
      embedded.set(face, isUsed ? await embedFont(face) : '')
    }),
  )
  return css.replace(/@font-face\s*\{[^}]*\}/g, face => embedded.get(face) ?? face)
}

async function embedFont(face: string): Promise<string> {
  const address = /url\("([^"]*)"\)/.exec(face)?.[1]
  if (!address || address.startsWith('data:')) return face
  try {
    const bytes = new Uint8Array(await (await fetch(address)).arrayBuffer())
    return face.replace(/src:[^;}]*/, `src:url("data:font/woff2;base64,${bytesToBase64(bytes)}")`)
  } catch {
    // A page that was opened from a file may not read its neighbours.
    return face
  }
}

/** The text is read elsewhere. */
function withWholeAddresses(css: string): string {
  return css.replace(/url\((['"]?)(?!data:|#|['"])([^'")]+)\1\)/g, (_whole, _quote, address) => {
    return `url("${new URL(address, document.baseURI).href}")`
  })
}
