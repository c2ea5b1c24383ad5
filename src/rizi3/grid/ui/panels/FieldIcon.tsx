import { specOf } from '../../core/index.ts'
import { fieldTypeIcon } from '../fieldTypeIcon.ts'

/** The icon of a field's type, in the colour of the text. */
export function FieldIcon({ uidt }: { uidt: string }) {
  const svg = fieldTypeIcon(specOf(uidt).iconKey ?? uidt, 'inherit') ?? ''
  // biome-ignore lint/security/noDangerouslySetInnerHtml: one of our own drawings
  return <span className="grid-field-icon" aria-hidden="true" dangerouslySetInnerHTML={{ __html: svg }} />
}
