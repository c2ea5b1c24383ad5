import { useEditorState } from '@tiptap/react'
import { Suspense } from 'react'
import type { FrameProps } from '../../editing/features.ts'
import { useEditorEditable } from '../../editing/focus/followEditable.ts'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { hasHoverTools } from '../../shell/config/viewScene.ts'
import { toolOnDemand } from '../../ui/onDemand.ts'
import { frameOfSelectedCells } from './selectedCellsFrame.ts'
import { useActiveTable } from './useActiveTable.ts'

const TableControls = toolOnDemand(() => import('./TableControls.tsx'))
const CellSelectionOverlay = toolOnDemand(() => import('./CellSelectionOverlay.tsx'))

/** What tables show around their cells while they can be edited. */
export function TableUiLayer({ editor, scroller }: FrameProps) {
  const isEditable = useEditorEditable(editor)
  const hasPointer = hasHoverTools(useHostProps())
  const frame = useActiveTable(editor, scroller, hasPointer)
  const selection = useEditorState({ editor, selector: () => frameOfSelectedCells(editor) })
  if (!isEditable) return null
  return (
    <Suspense>
      {frame && <TableControls editor={editor} frame={frame} hasPointer={hasPointer} />}
      {selection && hasPointer && <CellSelectionOverlay editor={editor} frame={selection} />}
    </Suspense>
  )
}
