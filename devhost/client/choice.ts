import { make } from './make.ts'

/** A drop-down list with a label for each value. */
export function choice<Value extends string>(
  options: Record<Value, string>,
  chosen: Value,
  choose: (value: Value) => void,
): HTMLSelectElement {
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
