import { type ComponentType, Suspense, useEffect, useState } from 'react'
import { registeredFeatures } from '../../editing/features.ts'
import { EmbeddedDatabase, isDatabaseFromType, PublicDatabase } from '../../grid/page/databasePages.tsx'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { matchPath, navigate, usePath } from '../../shell/route.ts'
import { listenForExports } from '../../tools/export/listenForExports.ts'
import { ErrorBoundary } from '../../ui/ErrorBoundary.tsx'
import { onDemand } from '../../ui/onDemand.ts'
import { HostRuntimeMount } from '../desktopUpdate/HostRuntimeMount.tsx'
import { registerLayoutCommands } from '../layout/layoutCommands.ts'
import { DisplayEditor, listenForDisplayRequests } from './DisplayEditor.tsx'
import { EditorPage } from './EditorPage.tsx'
import { MockEditor } from './MockEditor.tsx'

const PurePreview = onDemand(() => import('./PurePreview.tsx'))

/** Which page stands at which address. The host may name one in its configuration. */
export function AppRoutes() {
  const { route, docLocalId, displayEditor } = useHostProps() ?? {}
  const path = usePath()
  const [lastRoute, setLastRoute] = useState<string>()

  useEffect(registerLayoutCommands, [])
  useEffect(listenForExports, [])
  useEffect(listenForDisplayRequests, [])
  useEffect(() => {
    if (route) navigate(route)
    setLastRoute(route)
  }, [route])
  // A memo that is only to be previewed must not open for writing on the way there.
  if (route && route !== lastRoute && route !== path) return null

  return (
    <ErrorBoundary resetKey={[path, docLocalId, displayEditor].join()}>
      <HostRuntimeMount />
      <Suspense>
        <PageAt path={path} />
      </Suspense>
      <FeatureWindows />
    </ErrorBoundary>
  )
}

function FeatureWindows() {
  return registeredFeatures().map(({ window: Window }, index) =>
    Window ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: the list of features never changes
      <ErrorBoundary key={index} fallback={null} reportType="FeatureWindowFailed">
        <Suspense>
          <Window />
        </Suspense>
      </ErrorBoundary>
    ) : null,
  )
}

const PAGES: Readonly<Record<string, ComponentType>> = {
  '/': HomeRoute,
  '/display': DisplayEditor,
  '/preview': PreviewRoute,
  '/blank': () => null,
}

function PageAt({ path }: { path: string }) {
  const Page = PAGES[path]
  const [featurePage] = registeredFeatures()
    .flatMap(({ pages }) => pages ?? [])
    .flatMap(({ path: pattern, Page }) => {
      const params = matchPath(pattern, path)
      return params ? [<Page key={pattern} {...params} />] : []
    })
  const isKnown = Boolean(Page || featurePage)
  useEffect(() => {
    if (!isKnown) navigate('/', { replace: true })
  }, [isKnown])
  return Page ? <Page /> : featurePage
}

function HomeRoute() {
  const hostProps = useHostProps()
  if (!hostProps) return null
  const { displayEditor, docLocalId, fromType } = hostProps
  if (displayEditor === 'edit' && isDatabaseFromType(fromType)) return <EmbeddedDatabase key={docLocalId} />
  if (displayEditor === 'edit' && !docLocalId) return <MockEditor />
  return <EditorPage key={docLocalId} />
}

function PreviewRoute() {
  const hostProps = useHostProps()
  if (!hostProps) return null
  const { docLocalId, fromType, publicReadOnly } = hostProps
  if (!isDatabaseFromType(fromType)) return <PurePreview key={docLocalId} />
  return publicReadOnly === true ? <PublicDatabase /> : <EmbeddedDatabase key={docLocalId} preview />
}
