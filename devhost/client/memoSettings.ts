import type { Send } from '../feature.ts'
import { guest, people } from '../people.ts'
import { choice } from './choice.ts'
import { make } from './make.ts'
import { LANGUAGES, type MemoAddress, newSampleMemo, VIEWS, writeMemoAddress } from './memoAddress.ts'

/** Which memo is open, for whom, and where. A change goes to the address and opens the memo anew. */
export function memoSettings(address: MemoAddress, send: Send): HTMLElement {
  const { writers } = address
  const go = (change: Partial<MemoAddress>) => {
    location.hash = writeMemoAddress({ ...address, anchor: undefined, ...change })
  }
  /** Web hosts tell an open page of another language. The native app is asked once, as the page starts. */
  function speak(language: MemoAddress['language']) {
    if (address.view !== 'web' && address.view !== 'shadow') return go({ language })
    send('host:lang-change', language)
    history.replaceState(null, '', writeMemoAddress({ ...address, language }))
  }
  const memo = make('input', { value: address.memo, onchange: () => go({ memo: memo.value }) })
  const next = people.find(person => !writers.includes(person)) ?? people[0]

  return make('section', { className: 'settings' }, [
    make('label', { className: 'whole' }, ['Memo', memo]),
    make('button', {
      className: 'whole',
      textContent: 'New sample memo',
      onclick: () => go({ memo: newSampleMemo() }),
    }),
    make('label', {}, ['Host', choice(VIEWS, address.view, view => go({ view }))]),
    make('label', {}, ['Language', choice(LANGUAGES, address.language, speak)]),
    make(
      'div',
      { className: 'whole people', role: 'group', ariaLabel: 'Who is here' },
      [...people.slice(0, 6), guest].map(person => {
        const isHere = writers.includes(person)
        const others = writers.filter(each => each !== person)
        const change = { writers: isHere ? others : [...writers, person] }
        return make('button', {
          textContent: person.name,
          ariaPressed: String(isHere),
          disabled: isHere && !others.length,
          onclick: () => go(change),
        })
      }),
    ),
    make('a', {
      className: 'button whole',
      href: writeMemoAddress({ ...address, writers: [next] }),
      target: '_blank',
      textContent: `Open a second window as ${next.name}`,
    }),
  ])
}
