import { guest, people } from '../people.ts'
import { make } from './make.ts'
import { LANGUAGES, type MemoAddress, newSampleMemo, VIEWS, writeMemoAddress } from './memoAddress.ts'

/** Which memo is open, for whom, and where. A change goes to the address and opens the memo anew. */
export function memoSettings(address: MemoAddress): HTMLElement {
  const { writers } = address
  const go = (change: Partial<MemoAddress>) => {
    location.hash = writeMemoAddress({ ...address, ...change })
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
    make('label', {}, ['Language', choice(LANGUAGES, address.language, language => go({ language }))]),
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

function choice<Value extends string>(
  options: Record<Value, string>,
  chosen: Value,
  choose: (value: Value) => void,
): HTMLElement {
  const select = make(
    'select',
    {},
    Object.entries<string>(options).map(([value, textContent]) =>
      make('option', { value, textContent, selected: value === chosen }),
    ),
  )
  select.onchange = () => choose(select.value as Value)
  return select
}
