import type { NativeMessage } from '../../src/bridge/messages.ts'
import { make } from './make.ts'

/** What crosses between a page and the app. Whatever isn't a bridge message names itself in `cmdId`, too. */
export type Traffic = Pick<NativeMessage, 'cmdId'> & Partial<NativeMessage>

export interface TrafficLog {
  element: HTMLElement
  /** Adds a line; fits `onTraffic` of `openNativeFrame`. */
  add(direction: 'to page' | 'to app', message: Traffic): void
}

const MOST_LINES = 500

/** Shows what passes between a page and the simulated app, newest line first; a line opens to its content. */
export function trafficLog(): TrafficLog {
  const lines = make('ol', { reversed: true })
  const search = make('input', { type: 'search', placeholder: 'Filter', ariaLabel: 'Filter the log' })
  const clear = make('button', { textContent: 'Clear', onclick: () => lines.replaceChildren() })
  search.oninput = () => {
    for (const line of lines.children) hideUnlessWanted(line as HTMLElement)
  }

  function hideUnlessWanted(line: HTMLElement) {
    line.hidden = !line.textContent!.toLowerCase().includes(search.value.trim().toLowerCase())
  }

  return {
    element: make('section', { className: 'traffic' }, [
      make('header', {}, [make('h2', { textContent: 'Traffic' }), search, clear]),
      lines,
    ]),
    add(direction, message) {
      const isAnswer = Number(message.type) === 1
      const content = isAnswer ? message.res : message.params
      const line = make('li', { className: direction === 'to app' ? 'to-app' : 'to-page' }, [
        make('details', {}, [
          make('summary', { title: `${isAnswer ? 'Answer' : 'Message'} ${direction}` }, [
            make('b', { textContent: String(message.cmdId) }),
            make('span', { textContent: `${isAnswer ? 'answer ' : ''}${inOneLine(content)}` }),
            make('time', { textContent: new Date().toLocaleTimeString('en-GB') }),
          ]),
          make('pre', { textContent: JSON.stringify(content, null, 2) ?? '' }),
        ]),
      ])
      hideUnlessWanted(line)
      lines.prepend(line)
      if (lines.children.length > MOST_LINES) lines.lastElementChild!.remove()
    },
  }
}

function inOneLine(content: unknown): string {
  const text = JSON.stringify(content) ?? ''
  return text.length > 120 ? `${text.slice(0, 120)}…` : text
}
