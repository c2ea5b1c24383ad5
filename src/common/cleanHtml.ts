import createPurifier, { type Config, type DOMPurify } from 'dompurify'

/** The kinds of pages that show HTML written by anybody. */
export type PageKind = 'mail' | 'note' | 'memo'

/** HTML that runs nothing, loads nothing but pictures and leads nowhere by itself, for a page of this kind. */
export function cleanHtml(html: string, kind: PageKind): string {
  return cleanBody(html, kind).innerHTML
}

/** The same as the `body` of an inert document, with the attributes that the HTML gave its own body. */
export function cleanBody(html: string, kind: PageKind): HTMLElement {
  purifiers[kind] ??= makePurifier(kind)
  const body = purifiers[kind].sanitize(html, { ...SETTINGS, ...PROFILES[kind], RETURN_DOM: true })
  // A page of frames has no body.
  return (body as HTMLElement | null) ?? document.implementation.createHTMLDocument().body
}

/**
 * A drawing that runs nothing and loads nothing: of pictures only those that it brings along. Its links still lead
 * somewhere. Null for a text that holds no drawing.
 */
export function cleanSvg(svg: string): SVGSVGElement | null {
  svgPurifier ??= makeSvgPurifier()
  const body = svgPurifier.sanitize(svg, {
    USE_PROFILES: { svg: true, svgFilters: true },
    ADD_ATTR: ['target', 'role', 'rel', 'cursor'],
    FORBID_TAGS: ['style'],
    RETURN_DOM: true,
  }) as HTMLElement | null
  return body?.querySelector('svg') ?? null
}

const SETTINGS: Config = {
  USE_PROFILES: { html: true },
  // Without it the parser moves styles that stand first into the head, and they are lost.
  FORCE_BODY: true,
  // Pictures and links may use the app's own schemes; script and data links are still refused.
  ALLOW_UNKNOWN_PROTOCOLS: true,
}

/** Forms lead away, and subtitles load before anybody plays their film. */
const NEVER = ['form', 'track']

const PROFILES: Record<PageKind, Config> = {
  mail: { FORBID_TAGS: NEVER },
  note: { FORBID_TAGS: [...NEVER, 'style'], ADD_ATTR: ['contenteditable', 'target'] },
  memo: { FORBID_TAGS: [...NEVER, 'style'], ADD_ATTR: ['contenteditable', 'target'] },
}

const purifiers: Partial<Record<PageKind, DOMPurify>> = {}

function makePurifier(kind: PageKind): DOMPurify {
  const purifier = createPurifier(window)
  purifier.addHook('beforeSanitizeElements', node => {
    if (node instanceof Element && node.localName === 'style') keepHarmlessRules(node as HTMLStyleElement)
  })
  purifier.addHook('uponSanitizeAttribute', (element, attribute) => {
    // Pictures of notes call the page when they fail to load.
    const isPictureHook = attribute.attrName === 'onerror' && attribute.attrValue === 'errorImg(this)'
    if (kind === 'note' && isPictureHook && element.localName === 'img') attribute.forceKeepAttr = true
  })
  purifier.addHook('afterSanitizeAttributes', element => {
    dropLoads((element as HTMLElement).style, element.getAttribute('style') ?? '', SHOWS_PICTURE)
    if (element.localName === 'video' || element.localName === 'audio') {
      element.removeAttribute('autoplay')
      element.setAttribute('preload', 'none')
    }
  })
  return purifier
}

let svgPurifier: DOMPurify | undefined

/** Anything that loads, but for a reference into the same drawing. */
const LOADS_FROM_OUTSIDE = /\b(?:src|image|image-set|cross-fade)\(|\\|\burl\(\s*(?!["']?#)/i

function makeSvgPurifier(): DOMPurify {
  const purifier = createPurifier(window)
  purifier.addHook('afterSanitizeAttributes', element => {
    for (const { name, value } of [...element.attributes]) {
      const isLink = /(^|:)href$/i.test(name) && element.localName !== 'a'
      const isForeign = isLink ? !/^\s*(#|data:image\/)/i.test(value) : LOADS_FROM_OUTSIDE.test(value)
      if (!isForeign || /^(aria|data)-/.test(name)) continue
      if (name !== 'style') element.removeAttribute(name)
      else {
        const { style } = element as SVGElement
        for (const property of [...style]) {
          const set = style.getPropertyValue(property)
          if (!set || LOADS_FROM_OUTSIDE.test(set)) style.removeProperty(property)
        }
      }
    }
  })
  return purifier
}

/** Declarations of a single element that show a picture. */
const SHOWS_PICTURE = /^(background|list-style|border-image)/
const NO_PROPERTY = /^$/
/** A backslash can spell the name of a loading function in a custom property. */
const MAY_LOAD = /\b(url|src|image|image-set|cross-fade)\(|\\/i

function dropLoads(style: CSSStyleDeclaration, source: string, allowed: RegExp) {
  if (!MAY_LOAD.test(source)) return
  for (const name of [...style]) {
    const value = style.getPropertyValue(name)
    // The parts of a shorthand with a variable in it read as empty, whatever they will load.
    if (!allowed.test(name) && (!value || MAY_LOAD.test(value))) style.removeProperty(name)
  }
}

/**
 * Rewrites a style sheet to its plain rules. None of them may load anything: a selector that loads tells a stranger
 * what stands around it. Rules for dark screens go too: pages show such HTML on white paper.
 */
function keepHarmlessRules(element: HTMLStyleElement) {
  const css = element.sheet ? harmlessRules(element.sheet.cssRules) : ''
  element.textContent = css.replaceAll('<', '\\3c ')
}

function harmlessRules(rules: CSSRuleList): string {
  return [...rules].map(harmlessRule).join('\n')
}

function harmlessRule(rule: CSSRule): string {
  if (rule instanceof CSSStyleRule) {
    dropLoads(rule.style, rule.style.cssText, NO_PROPERTY)
    return `${rule.selectorText} { ${rule.style.cssText} }`
  }
  if (rule instanceof CSSMediaRule && !rule.media.mediaText.includes('prefers-color-scheme')) {
    return `@media ${rule.media.mediaText} { ${harmlessRules(rule.cssRules)} }`
  }
  return ''
}
