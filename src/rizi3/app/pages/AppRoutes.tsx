import { Suspense, useEffect, useState } from 'react'
import { Navigate, Route, Routes, useLocation, useNavigate } from 'react-router'
import { registeredFeatures } from '../../editing/features.ts'
import { EmbeddedDatabase, isDatabaseFromType, PublicDatabase } from '../../grid/host/page/databasePages.tsx'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { listenForExports } from '../../tools/export/listenForExports.ts'
import { ErrorBoundary } from '../../ui/ErrorBoundary.tsx'
import { registerLayoutCommands } from '../layout/layoutCommands.ts'
import { DisplayEditor } from './DisplayEditor.tsx'
import { EditorPage } from './EditorPage.tsx'
import { EmptyEditor } from './EmptyEditor.tsx'
import { PurePreview } from './PurePreview.tsx'

/** Which page stands at which address. The host may name one in its configuration. */
export function AppRoutes() {
  const { route, docLocalId, displayEditor } = useHostProps() ?? {}
  const navigate = useNavigate()
  const { pathname } = useLocation()
  const [lastRoute, setLastRoute] = useState<string>()

  useEffect(registerLayoutCommands, [])
  useEffect(listenForExports, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the person may have gone elsewhere since
  useEffect(() => {
    if (route) void navigate(route)
    setLastRoute(route)
  }, [route])
  // A memo that is only to be previewed must not open for writing on the way there.
  if (route && route !== lastRoute && route !== pathname) return null

  const featurePages = registeredFeatures().flatMap(({ pages }) => pages ?? [])
  return (
    <ErrorBoundary resetKey={[pathname, docLocalId, displayEditor].join()}>
      <Routes>
        <Route path="/" element={<HomeRoute />} />
        <Route path="/display" element={<DisplayEditor />} />
        <Route path="/preview" element={<PreviewRoute />} />
        <Route path="/blank" element={null} />
        {featurePages.map(({ path, Page }) => (
          <Route
            key={path}
            path={path}
            element={
              <Suspense>
                <Page />
              </Suspense>
            }
          />
        ))}
        <Route path="*" element={<Navigate to="/" replace />} />
      </Routes>
    </ErrorBoundary>
  )
}

function HomeRoute() {
  const hostProps = useHostProps()
  if (!hostProps) return null
  const { displayEditor, docLocalId, fromType } = hostProps
  if (displayEditor === 'edit' && isDatabaseFromType(fromType)) return <EmbeddedDatabase key={docLocalId} />
  if (displayEditor === 'edit' && !docLocalId) return <EmptyEditor />
  return <EditorPage key={docLocalId} />
}

function PreviewRoute() {
  const hostProps = useHostProps()
  if (!hostProps) return null
  const { docLocalId, fromType, publicReadOnly } = hostProps
  if (!isDatabaseFromType(fromType)) return <PurePreview key={docLocalId} />
  return publicReadOnly === true ? <PublicDatabase /> : <EmbeddedDatabase key={docLocalId} preview />
}
