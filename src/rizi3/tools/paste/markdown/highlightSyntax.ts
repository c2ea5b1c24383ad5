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
export const highlightSequence: Construct = {
  name: 'highlight',
  tokenize: tokenizeSequence,
  resolveAll: resolveHighlightSpans,
}

/**
 * A micromark extension for highlighted text, between two pairs of equals signs. Which of them open and close it, the
 * caller says: see `spanSigns`.
 */
export const highlightSyntax: Extension = {
  text: { [EQUALS]: highlightSequence },
  insideSpan: { null: [highlightSequence] },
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
    effects.exit('highlightSequenceTemporary')
    return ok(code)
  }
}

/**
 * Pairs the sequences that open and close highlighted text. Those without a partner become plain text. It changes the
 * given array: micromark's subcontent reads that one, not the result.
 */
export function resolveHighlightSpans(events: Event[], context: TokenizeContext): Event[] {
  const resolved: Event[] = []
  /** Where the sequences that may still open a span end in `resolved`. */
  const openers: number[] = []
  for (let index = 0; index < events.length; index++) {
    const [kind, token] = events[index]
    const isSequence = token.type === 'highlightSequenceTemporary'
    const open = isSequence && kind === 'enter' && token._close ? openers.pop() : undefined
    if (open === undefined) {
      resolved.push(events[index])
      if (isSequence && kind === 'exit' && token._open) openers.push(resolved.length - 1)
      continue
    }
    const opener = resolved[open][1]
    opener.type = token.type = 'highlightSequence'
    const span: Token = { type: 'highlight', start: { ...opener.start }, end: { ...token.end } }
    const inside = resolveInside(resolved.splice(open + 1), context)
    resolved.splice(open - 1, 0, ['enter', span, context])
    for (const event of inside) resolved.push(event)
    index++
    resolved.push(events[index - 1], events[index], ['exit', span, context])
  }
  for (const [, token] of resolved) if (token.type === 'highlightSequenceTemporary') token.type = 'data'
  events.length = 0
  for (const event of resolved) events.push(event)
  return events
}

function resolveInside(events: Event[], context: TokenizeContext): Event[] {
  const constructs = context.parser.constructs.insideSpan.null ?? []
  const resolvers = new Set(constructs.map(({ resolveAll }) => resolveAll))
  return [...resolvers].reduce((inner, resolve) => resolve?.(inner, context) ?? inner, events)
}
