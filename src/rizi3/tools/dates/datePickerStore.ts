import { create } from 'zustand'

interface DatePicker {
  /** Where on the screen the picker belongs. */
  anchorRect: DOMRect
  /** Epoch milliseconds in text form; empty for none. */
  initialTimestamp: string
  onPick(timestamp: string): void
  /** An element whose movement closes the picker. Without one, any scrolling does. */
  anchorEl?: Element | null
  /** What was clicked to open it. The next click there closes it. */
  trigger?: Element
}

/** The one date picker of the page, while it is open. */
export const useDatePickerStore = create<{ open: DatePicker | null }>()(() => ({ open: null }))

export function openPicker(picker: DatePicker) {
  const { open } = useDatePickerStore.getState()
  const isClosing = picker.trigger !== undefined && picker.trigger === open?.trigger
  useDatePickerStore.setState({ open: isClosing ? null : picker })
}

export function closePicker() {
  useDatePickerStore.setState({ open: null })
}
