import { specOf } from './model/fieldTypes.ts'
import { t } from './runtime.ts'

/** Names a new column by its type, with a number where that name is taken. */
export function defaultFieldName(uidt: string, names: readonly string[]): string {
  const label = t(specOf(uidt).labelKey)
  const taken = new Set(names)
  let name = label
  for (let number = 2; taken.has(name); number++) name = `${label} ${number}`
  return name
}
