import { toolOnDemand } from '../../ui/onDemand.ts'
import { useFormulaEditor } from './formulaEditing.ts'

const FormulaForm = toolOnDemand(() => import('./FormulaForm.tsx'))

/** The form of the formula that is being edited. */
export function FormulaEditor() {
  const formula = useFormulaEditor(state => state.formula)
  return formula && <FormulaForm key={formula.id} />
}
