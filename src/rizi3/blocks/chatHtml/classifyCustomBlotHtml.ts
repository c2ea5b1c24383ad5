const ENTITIES: readonly (readonly [RegExp, string])[] = [
  [/&quot;/g, '"'],
  [/&apos;/g, "'"],
  [/&lt;/g, '<'],
  [/&gt;/g, '>'],
  [/&amp;/g, '&'],
]

const MEDIA = {
  'is-audio': 'audioBlot',
  'is-video': 'video',
  'is-file': 'fileCard',
  'is-picture': 'image',
  'is-output-card': 'output',
} as const

type ChatHtmlKind = (typeof MEDIA)[keyof typeof MEDIA] | 'history' | 'mixed' | 'customBlot'

const known = new WeakMap<object, ChatHtmlKind>()

/** What an old chat message in a memo holds. Asked for with every drawing, so each answer is kept. */
export function classifyCustomBlotHtml(attributes: Readonly<Record<string, unknown>>): ChatHtmlKind {
  const kind = known.get(attributes) ?? classify(attributes.html)
  known.set(attributes, kind)
  return kind
}

function classify(html: unknown): ChatHtmlKind {
  if (typeof html !== 'string') return 'customBlot'
  const decoded = ENTITIES.reduce((text, [entity, letter]) => text.replace(entity, letter), html)
  const classes = new Set<string>()
  for (const [, double, single] of decoded.matchAll(/\bclass\s*=\s*(?:"([^"]*)"|'([^']*)')/gi))
    for (const name of (double ?? single).split(/\s+/)) classes.add(name)
  if (classes.has('is-history')) return 'history'
  const media = Object.entries(MEDIA).filter(([name]) => classes.has(name))
  if (media.length > 1) return 'mixed'
  return media[0]?.[1] ?? 'customBlot'
}
