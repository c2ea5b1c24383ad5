import { onDemand } from '../../ui/onDemand.ts'
import { useMindMapEditor } from './mindMapEditing.ts'

const MindMapWindow = onDemand(() => import('./MindMapWindow.tsx'))

/** The map that is open over the page. */
export function MindMapEditor() {
  const map = useMindMapEditor(state => state.map)
  return map && <MindMapWindow key={map.id} map={map} />
}
