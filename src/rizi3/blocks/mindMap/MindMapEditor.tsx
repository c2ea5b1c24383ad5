import { lazy } from 'react'
import { useMindMapEditor } from './mindMapEditing.ts'

const MindMapWindow = lazy(() => import('./MindMapWindow.tsx'))

/** The map that is open over the page. */
export function MindMapEditor() {
  const map = useMindMapEditor(state => state.map)
  return map && <MindMapWindow key={map.id} map={map} />
}
