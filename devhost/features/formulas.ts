import { Radical } from 'lucide-react'
import { openHostPanel } from '../client/hostPanel.ts'
import { make } from '../client/make.ts'
import type { HostFeature } from '../feature.ts'

/** The app's own field for formulas. */
export const formulas: HostFeature = {
  title: 'Formulas',
  toolbar: [
    {
      text: 'memo.editor.katex.inline.placeholder',
      icon: Radical,
      command: 'editor.insert.math',
      payload: { action: 'create', text: 'E = mc^2', mathType: 'inline' },
    },
  ],
  answers: (_person, _memo, send) => ({
    'editor.insert.math.input'({ text, id, mathType }) {
      const field = make('textarea', { value: String(text), rows: 3, ariaLabel: 'Formula' })
      openHostPanel('Formula', [field], {
        Done: () => send('editor.insert.math', { action: 'update', text: field.value, id, mathType }),
      })
      return undefined
    },
  }),
}
