import type { Editor } from '@tiptap/core'
import type { ToHost } from '../../src/rizi3/shell/bus/hostEvents.ts'
import { make } from './make.ts'

type SearchReport = ToHost['editor.search.change']

/**
 * The host's search in an open memo. Finding goes by commands; replacing has none, so it is done in the page itself, as
 * the host's self-tests do it.
 */
export function hostSearch(
  send: (command: string, payload?: object) => void,
  editor: () => Editor | undefined,
) {
  const term = make('input', { type: 'search', placeholder: 'Search', ariaLabel: 'Search' })
  const replacement = make('input', { placeholder: 'Replace with', ariaLabel: 'Replace with' })
  const places = make('output', {})
  const button = (label: string, onclick: () => void) =>
    make('button', { type: 'button', textContent: label, onclick })

  const replacing = make('span', {}, [
    replacement,
    button('Replace', () => editor()?.commands.replaceCurrent(replacement.value)),
    button('Replace all', () => editor()?.commands.replaceAll(replacement.value)),
  ])
  const form = make('form', { className: 'host-search' }, [
    term,
    places,
    button('Previous', () => send('editor.search.input.prev')),
    make('button', { textContent: 'Next' }),
    replacing,
  ])
  term.oninput = () => {
    if (term.value) send('editor.search.input.search', { keyword: term.value })
    else send('editor.search.input.exit')
  }
  form.onsubmit = event => {
    event.preventDefault()
    send('editor.search.input.next')
  }
  return {
    element: form,
    replacing,
    /** Takes the editor's report of what it found. */
    show({ keyword, count, index }: SearchReport) {
      places.value = keyword ? `${count && index + 1} / ${count}` : ''
    },
  }
}
