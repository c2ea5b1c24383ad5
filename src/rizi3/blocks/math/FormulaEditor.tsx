import { lazy } from 'react'
import { useFormulaEditor } from './formulaEditing.ts'

const FormulaForm = lazy(() => import('./FormulaForm.tsx'))

/** The form of the formula that is being edited. */
export function FormulaEditor() {
  const formula = useFormulaEditor(state => state.formula)
  return formula && <FormulaForm key={formula.id} />
}
