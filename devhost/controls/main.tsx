import { createRoot } from 'react-dom/client'
import { getContainer } from '../../src/rizi3/shell/container.ts'
import { addStyles } from '../../src/rizi3/ui/styleRoot.ts'
import { Controls } from './Controls.tsx'
import controlsStyles from './controls.css?inline'

addStyles(controlsStyles)
document.body.style.margin = '0'

const place = document.createElement('div')
const parent = getContainer()?.shadowRoot ?? document.getElementById('root')!
parent.append(place)
createRoot(place).render(<Controls />)
