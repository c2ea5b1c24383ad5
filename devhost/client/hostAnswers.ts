/*
 * Turns the answers in a page's traffic into readable elements and keeps the latest one for each
 * name. `hear` picks out the answers, `read` lays out their fields, and the buttons it makes send
 * scroll commands back through `send`.
 */
import type { CommentAnchor } from '../../src/rizi3/collab/anchors/commentAnchor.ts'
import { make } from './make.ts'
import type { Traffic } from './trafficLog.ts'

interface OutlineEntry {
  id: string
  level: number
  text: string
}

/** What each page last told the host when it was asked. Headings and anchors lead back into the memo. */
export function hostAnswers(send: (command: string, payload: object) => void) {
  const element = make('section', { className: 'answers', ariaLive: 'polite' })
  const answerOf = new Map<string, HTMLElement>()
  const leadTo = (textContent: string, command: string, payload: object) =>
    make('button', { textContent, onclick: () => send(command, payload) })

  function read({ requestId, _source, outline, anchor, ...fields }: Record<string, unknown>): Node[] {
    const headings = ((outline ?? []) as OutlineEntry[]).map(({ id, level, text }) => {
      const heading = leadTo(text, 'editor.scroll.toHeading', { id })
      // Level 1 starts at the edge and each deeper level moves in by 1em, so level 3 gets 2em.
      heading.style.marginInlineStart = `${level - 1}em`
      return heading
    })
    if (headings.length) return headings
    // The first filled field of these becomes the text block and the others stay in the JSON: `{
    // text: 'Hi', count: 2 }` shows "Hi" above `{"count":2}`. An empty outline is put back, so
    // that it shows as an answer too.
    const name = ['error', 'content', 'text', 'preview'].find(field => fields[field])
    const { [name ?? '']: words, ...rest } = outline ? { outline, ...fields } : fields
    const place = anchor as CommentAnchor | undefined
    return [
      ...(words ? [make('pre', { textContent: String(words) })] : []),
      make('small', { textContent: JSON.stringify(rest) }),
      ...(place ? [leadTo('Go there', 'editor.scroll.toPosition', { anchor: place })] : []),
    ]
  }

  return {
    element,
    /** Takes everything that a person's page sends. */
    hear(name: string, { cmdId, params }: Traffic) {
      // The lookahead bars export responses only; `editor.content.copy` counts although it isn't
      // named a response.
      const isAnswer = /^(?!editor\.export).*\.response$|^editor\.content\.copy$/.test(String(cmdId))
      if (!isAnswer || !params) return
      const answer = make('div', {}, [make('h2', { textContent: name }), ...read(params)])
      // Removed and appended again, so the newest answer stands last.
      answerOf.get(name)?.remove()
      answerOf.set(name, answer)
      element.append(answer)
    },
  }
}
