import type { Extension as MdastExtension } from 'mdast-util-from-markdown'
import type { Code, Construct, Event, Extension, State, Token, TokenizeContext } from 'micromark-util-types'

declare module 'micromark-util-types' {
  interface TokenTypeMap {
    highlight: 'highlight'
    highlightSequence: 'highlightSequence'
    highlightSequenceTemporary: 'highlightSequenceTemporary'
  }
}

const EQUALS = 61
const sequence: Construct = {
  name: 'highlight',
  tokenize: tokenizeSequence,
  resolveAll: resolveHighlightSpans,
}

/** A micromark extension for highlighted text, between two pairs of equals signs. */
export const highlightSyntax: Extension = {
  text: { [EQUALS]: sequence },
  insideSpan: { null: [sequence] },
  attentionMarkers: { null: [EQUALS] },
}

export const highlightFromMarkdown: MdastExtension = {
  canContainEols: ['highlight'],
  enter: {
    highlight(token) {
      this.enter({ type: 'highlight', children: [] }, token)
    },
  },
  exit: {
    highlight(token) {
      this.exit(token)
    },
  },
}

const isBlank = (code: Code) => code === null || code < 0 || /\s/.test(String.fromCharCode(code))
const isPunctuation = (code: Code) => code !== null && /[\p{P}\p{S}]/u.test(String.fromCodePoint(code))

function tokenizeSequence(
  this: TokenizeContext,
  effects: Parameters<Construct['tokenize']>[0],
  ok: State,
  nok: State,
): State {
  const { previous } = this
  let size = 0
  return start

  function start(code: Code): State | undefined {
    if (previous === EQUALS) return nok(code)
    effects.enter('highlightSequenceTemporary')
    return more(code)
  }

  function more(code: Code): State | undefined {
    if (code === EQUALS) {
      effects.consume(code)
      size++
      return more
    }
    if (size !== 2) return nok(code)
    const token = effects.exit('highlightSequenceTemporary')
    token._open = !isBlank(code) && (!isPunctuation(code) || isBlank(previous) || isPunctuation(previous))
    token._close = !isBlank(previous) && (!isPunctuation(previous) || isBlank(code) || isPunctuation(code))
    return ok(code)
  }
}

/**
 * Pairs the sequences that open and close highlighted text. Those without a partner become plain text. It changes the
 * given array: micromark's subcontent reads that one, not the result.
 */
export function resolveHighlightSpans(events: Event[], context: TokenizeContext): Event[] {
  const isSequence = ([kind, token]: Event, wanted: Event[0]) =>
    kind === wanted && token.type === 'highlightSequenceTemporary'
  for (let close = 0; close < events.length; close++) {
    const closer = events[close][1]
    if (!isSequence(events[close], 'enter') || !closer._close) continue
    let open = close - 1
    while (open >= 0 && !(isSequence(events[open], 'exit') && events[open][1]._open)) open--
    if (open < 0) continue
    const opener = events[open][1]
    opener.type = closer.type = 'highlightSequence'
    const span: Token = { type: 'highlight', start: { ...opener.start }, end: { ...closer.end } }
    const group: Event[] = [
      ['enter', span, context],
      ...events.slice(open - 1, open + 1),
      ...resolveInside(events.slice(open + 1, close), context),
      ...events.slice(close, close + 2),
      ['exit', span, context],
    ]
    const after = events.splice(open - 1).slice(close - open + 3)
    // Not spread into one call, which takes only so many arguments.
    for (const event of [...group, ...after]) events.push(event)
    close = open + group.length - 2
  }
  for (const [, token] of events) if (token.type === 'highlightSequenceTemporary') token.type = 'data'
  return events
}

function resolveInside(events: Event[], context: TokenizeContext): Event[] {
  const constructs = context.parser.constructs.insideSpan.null ?? []
  const resolvers = new Set(constructs.map(({ resolveAll }) => resolveAll))
  return [...resolvers].reduce((inner, resolve) => resolve?.(inner, context) ?? inner, events)
}
