import { createRoot } from 'react-dom/client'
import { HashRouter, MemoryRouter } from 'react-router'
import { startSaveReports } from '../collab/saving/documentAttachManager.ts'
import { getContainer } from '../shell/container.ts'
import { HostPropsProvider } from '../shell/HostPropsProvider.tsx'
import { Platform } from '../shell/platform.ts'
import { startHost } from '../shell/startHost.ts'
import { ErrorBoundary } from '../ui/ErrorBoundary.tsx'
import { AppRoutes } from './AppRoutes.tsx'
import { assembleEditorStore } from './memoOpening.ts'

startHost()
startSaveReports()
assembleEditorStore()

// The container's address is its own.
const Router = Platform.isEmbedded() ? MemoryRouter : HashRouter

createRoot(findPlace()).render(
  <HostPropsProvider>
    <ErrorBoundary>
      <Router>
        <AppRoutes />
      </Router>
    </ErrorBoundary>
  </HostPropsProvider>,
)

function findPlace(): HTMLElement {
  const place =
    getContainer()?.shadowRoot?.appendChild(document.createElement('div')) ?? document.getElementById('root')!
  place.style.height = '100%'
  return place
}
