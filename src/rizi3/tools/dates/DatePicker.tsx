import { onDemand } from '../../ui/onDemand.ts'
import { useDatePickerStore } from './datePickerStore.ts'

const DateBlotPicker = onDemand(() => import('./DateBlotPicker.tsx'))

/** The calendar of dates in the text, while it is open. */
export function DatePicker() {
  const picker = useDatePickerStore(state => state.open)
  return picker && <DateBlotPicker {...picker} />
}
