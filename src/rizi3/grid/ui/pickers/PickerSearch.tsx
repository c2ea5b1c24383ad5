import { type KeyboardEvent, useRef, useState } from 'react'
import { isCoarsePointer } from '../tokens.ts'

/** The key with which somebody chooses. Tab and Shift+Tab go on to the next cell. */
export type ChoiceKey = 'Enter' | 'Tab' | 'Shift+Tab'

export const leavesCell = (key?: ChoiceKey) => key === 'Tab' || key === 'Shift+Tab'

const searching = (text: string) => ({ text, row: text.trim() ? 0 : -1 })

/** Whether a name begins with what is searched. */
export const beginsWith = ({ name }: { name: string }, text: string) =>
  name.toLowerCase().startsWith(text.trim().toLowerCase())

/** Everything whose name contains what is searched: that very name first, then in other capitals, then beginnings. */
export function findByName<Named extends { name: string }>(list: readonly Named[], text: string): Named[] {
  const wanted = text.trim()
  const lower = wanted.toLowerCase()
  const rankOf = (each: Named) =>
    each.name === wanted ? 0 : each.name.toLowerCase() === lower ? 1 : beginsWith(each, text) ? 2 : 3
  return list
    .filter(({ name }) => name.toLowerCase().includes(lower))
    .sort((one, other) => rankOf(one) - rankOf(other))
}

/** What is searched in a picker, and the row that Enter chooses: none until somebody searches, or goes there with the arrows. */
export function usePickerSearch(typed = '') {
  const [{ text, row, isUsed }, set] = useState(() => ({ ...searching(typed), isUsed: typed !== '' }))
  const input = useRef<HTMLInputElement>(null)
  return {
    text,
    row,
    /** Somebody has typed or chosen, so that Tab leads to the next cell and not through the list. */
    isUsed,
    input,
    /** Also after a choice: the next letters look for another one, and Enter would press what the mouse has just chosen. */
    searchFor(next: string) {
      set({ ...searching(next), isUsed: true })
      if (!isCoarsePointer()) input.current?.focus()
    },
    goTo: (next: number) => set(before => ({ ...before, row: next })),
  }
}

interface PickerSearchProps {
  search: ReturnType<typeof usePickerSearch>
  label: string
  /** How many rows are shown below. */
  rowCount: number
  value: readonly string[]
  multiple: boolean
  onChange(value: string[]): void
  onChoose(key: ChoiceKey): void
}

/** The text field of a picker. The arrows go through its rows, and Backspace takes back the last choice. */
export function PickerSearch(props: PickerSearchProps) {
  const { search, label, rowCount, value, multiple, onChange, onChoose } = props

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing || event.keyCode === 229) return
    if (event.key === 'Enter') {
      event.preventDefault()
      onChoose('Enter')
    } else if (event.key === 'Tab' && search.isUsed) {
      event.preventDefault()
      onChoose(event.shiftKey ? 'Shift+Tab' : 'Tab')
    } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault()
      const row = Math.min(search.row, rowCount - 1)
      const next = event.key === 'ArrowDown' ? row + 1 : Math.max(row, 0) + rowCount - 1
      if (rowCount) search.goTo(next % rowCount)
    } else if (event.key === 'Backspace' && !search.text && multiple && value.length) {
      onChange(value.slice(0, -1))
    }
  }

  return (
    <input
      ref={search.input}
      // biome-ignore lint/a11y/noAutofocus: it opens because somebody edits the cell
      autoFocus
      value={search.text}
      placeholder={value.length ? undefined : label}
      aria-label={label}
      onChange={event => search.searchFor(event.target.value)}
      onKeyDown={onKeyDown}
    />
  )
}
