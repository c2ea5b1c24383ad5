import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { create } from 'zustand'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'

/** How the host names the two kinds of formulas. */
export const MathType = { INLINE: 'inline', BLOCK: 'block' } as const
export type MathType = (typeof MathType)[keyof typeof MathType]

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** Has the app show its own field for a formula. */
    'editor.insert.math.input': { text: string; id: string; mathType: MathType }
  }
}

export interface EditedFormula {
  editor: Editor
  /** The formula's element. */
  anchor: Element
  id: string
  text: string
  type: string
}

/** The formula whose form is open. */
export const useFormulaEditor = create<{ formula: EditedFormula | null }>()(() => ({ formula: null }))

/** The formulas that were just inserted here: their forms open as soon as they are drawn. */
export const pendingMathEdit = new Set<string>()

/** Desktop hosts edit formulas in the page, all others in a field of their own. */
export function editsInPage(): boolean {
  return getHostProps()?.isPC === true
}

export function editFormula(editor: Editor, position: number, anchor: Element) {
  const node = editor.state.doc.nodeAt(position)
  if (!node || !editor.isEditable) return
  const { text, id } = node.attrs
  if (editsInPage()) {
    useFormulaEditor.setState({ formula: { editor, anchor, id, text, type: node.type.name } })
    return
  }
  editor.commands.setNodeSelection(position)
  askHost(node.type.name, text, id)
}

/** What the host's field began with, by the formula's id. Others may change the formula until the answer comes. */
export const askedFormulas = new Map<string, string>()

export function askHost(type: string, text: string, id: string) {
  const mathType = type === 'katexBlock' ? MathType.BLOCK : MathType.INLINE
  askedFormulas.set(id, text)
  hostBus.emit('editor.insert.math.input', { text, id, mathType })
}

/** The formulas of a kind, with their positions. */
export function formulasIn(doc: Node, type: string): { node: Node; position: number }[] {
  const formulas: { node: Node; position: number }[] = []
  doc.descendants((node, position) => {
    if (node.type.name === type) formulas.push({ node, position })
  })
  return formulas
}
