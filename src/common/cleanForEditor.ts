import createPurifier, { type DOMPurify } from 'dompurify'

let purifier: DOMPurify | undefined

/**
 * HTML from outside, safe to be walked through by an editor's parser. A form whose field is called `nextSibling` or
 * `parentNode` hides that property of the DOM, and the parser runs in a circle. It keeps plain HTML with its styles,
 * every `data-` attribute, and what the parser reads beyond that. What may be shown or opened, the editor decides.
 */
export function cleanForEditor(
  html: string,
  reads: { elements?: readonly string[]; attributes?: readonly string[] } = {},
): string {
  const { elements = [], attributes = [] } = reads
  purifier ??= createPurifier(window)
  return purifier.sanitize(BARE_TABLE_PART.test(html) ? `<table>${html}</table>` : html, {
    USE_PROFILES: { html: true },
    // Without it the HTML parser moves styles that stand first into the head, and they are lost.
    FORCE_BODY: true,
    FORBID_TAGS: ['form'],
    ADD_TAGS: [...elements],
    ADD_ATTR: ['target', ...attributes],
    // They may hold any text, the source of a diagram for example, where "-->" is an arrow.
    ADD_URI_SAFE_ATTR: [...attributes],
    SAFE_FOR_XML: false,
    ALLOW_UNKNOWN_PROTOCOLS: true,
  })
}

/** The HTML parser drops rows and cells that stand outside a table. */
const BARE_TABLE_PART = /^(\s*<meta [^>]*>)*\s*<(thead|tbody|tfoot|caption|colgroup|col|tr|td|th)\b/i
