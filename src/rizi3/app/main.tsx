import './features.ts'
import { createRoot } from 'react-dom/client'
import { startSaveReports } from '../collab/saving/documentAttachManager.ts'
import documentStyles from '../editing/document.css?inline'
import editorStyles from '../editing/editor.css?inline'
import { gridOffline } from '../grid/host/offlineScope.ts'
import { HostPropsProvider } from '../shell/config/HostPropsProvider.tsx'
import { getContainer } from '../shell/container.ts'
import { startHost } from '../shell/startHost.ts'
import { leaveKeysToInputMethod } from '../ui/keysWhileComposing.ts'
import { addStyles } from '../ui/styleRoot.ts'
import { assembleEditorStore } from './editor/memoOpening.ts'
import { forgetFailedImports } from './forgetFailedImports.ts'
import pageStyles from './layout/page.css?inline'
import { AppRoutes } from './pages/AppRoutes.tsx'
import { registerSubAppServiceWorker } from './registerSubAppServiceWorker.ts'

for (const styles of [documentStyles, editorStyles, pageStyles]) addStyles(styles, 'document')
forgetFailedImports()
startHost()
startSaveReports()
assembleEditorStore()
registerSubAppServiceWorker()
leaveKeysToInputMethod()

createRoot(createMountElement()).render(
  <HostPropsProvider offline={gridOffline}>
    <AppRoutes />
  </HostPropsProvider>,
)

function createMountElement(): HTMLElement {
  const root = document.getElementById('root')
  const shadowRoot = getContainer()?.shadowRoot
  // React empties the element that it draws in.
  if (shadowRoot) root?.replaceChildren()
  const element = shadowRoot?.appendChild(document.createElement('div')) ?? root!
  element.className = 'memo-page'
  return element
}
