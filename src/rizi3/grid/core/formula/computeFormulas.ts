import { sortTextOf } from '../displayText.ts'
import type { GridField } from '../model/field.ts'
import type { GridRecord, GridRow } from '../model/row.ts'
import { evaluateFormula, failureOf } from './evaluateFormula.ts'
import { type FormulaNode, formulaFields, parseFormula } from './parseFormula.ts'

/** The formulas of a table, in an order in which each finds the results that it reads. */
interface FormulaPlan {
  order: string[]
  /** Formulas that need their own result. */
  cyclic: string[]
}

type Formulas = ReadonlyMap<string, FormulaNode | null>

export function orderFormulas(formulas: Formulas): FormulaPlan {
  const reads = new Map(
    [...formulas].map(([fieldId, node]) => [
      fieldId,
      node ? formulaFields(node).filter(each => formulas.has(each)) : [],
    ]),
  )
  /** Every formula that one needs, also through others. */
  function needs(fieldId: string, seen = new Set<string>()): Set<string> {
    for (const each of reads.get(fieldId)!) {
      if (seen.has(each)) continue
      seen.add(each)
      needs(each, seen)
    }
    return seen
  }
  const cyclic = new Set([...formulas.keys()].filter(fieldId => needs(fieldId).has(fieldId)))
  const order = new Set<string>()
  function place(fieldId: string) {
    if (cyclic.has(fieldId) || order.has(fieldId)) return
    for (const each of reads.get(fieldId)!) place(each)
    order.add(fieldId)
  }
  for (const fieldId of formulas.keys()) place(fieldId)
  return { order: [...order], cyclic: [...cyclic] }
}

type Compute = (record: GridRecord) => GridRecord

/** What the server notes of each row, by the types of the fields that show it. */
const NOTES: Readonly<Record<string, keyof GridRow>> = {
  CREATED_BY: 'createBy',
  CREATED_TIME: 'createTime',
  LAST_MODIFIED_BY: 'updateBy',
  LAST_MODIFIED_TIME: 'updateTime',
}

/** Gives what fills the computed cells of a record; nothing when the fields have none. */
export function compileFormulas(fields: readonly GridField[]): Compute | null {
  const formulas = new Map(
    fields.flatMap(({ uidt, fieldId, colConfig }) =>
      uidt === 'FORMULA' && colConfig?.formula ? [[fieldId, parsed(colConfig.formula)] as const] : [],
    ),
  )
  const notes = fields.filter(({ uidt }) => NOTES[uidt])
  if (!formulas.size && !notes.length) return null
  const { order, cyclic } = orderFormulas(formulas)
  const byId = new Map(fields.map(field => [field.fieldId, field]))
  return record => {
    const cells: Record<string, unknown> = { ...record }
    for (const { fieldId, uidt } of notes) {
      const [cell, note] = [cells[fieldId], record[NOTES[uidt]]]
      // Events renew the note of the latest change, but not the cell that the server has filled.
      cells[fieldId] = uidt.startsWith('LAST_') ? (note ?? cell) : (cell ?? note)
    }
    for (const fieldId of cyclic) cells[fieldId] = { error: 'CYCLE' }
    // People write and compare the names of options and persons, not their ids.
    const lookup = (fieldId: string) => {
      const field = byId.get(fieldId)
      return (field && sortTextOf(field, cells[fieldId])) ?? cells[fieldId]
    }
    for (const fieldId of order) {
      const node = formulas.get(fieldId)
      try {
        cells[fieldId] = node ? evaluateFormula(node, lookup) : { error: 'SYNTAX' }
      } catch (error) {
        cells[fieldId] = failureOf(error)
      }
    }
    return cells as GridRecord
  }
}

function parsed(formula: string): FormulaNode | null {
  try {
    return parseFormula(formula)
  } catch {
    return null
  }
}
