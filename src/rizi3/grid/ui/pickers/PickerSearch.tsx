import { type KeyboardEvent, useState } from 'react'

/** What is searched in a picker, and the row that Enter chooses: none until somebody searches, or goes there with the arrows. */
export function usePickerSearch() {
  const [{ text, row }, set] = useState({ text: '', row: -1 })
  return {
    text,
    row,
    searchFor: (next: string) => set({ text: next, row: next.trim() ? 0 : -1 }),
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
  onEnter(): void
}

/** The text field of a picker. The arrows go through its rows, and Backspace takes back the last choice. */
export function PickerSearch(props: PickerSearchProps) {
  const { search, label, rowCount, value, multiple, onChange, onEnter } = props

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing || event.keyCode === 229) return
    if (event.key === 'Enter') {
      event.preventDefault()
      onEnter()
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
