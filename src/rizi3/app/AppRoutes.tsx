import { Suspense, useEffect } from 'react'
import { Navigate, Route, Routes, useNavigate } from 'react-router'
import { useHostProps } from '../shell/hostConfiguration.ts'
import { BusyIndicator } from '../ui/BusyIndicator.tsx'
import { EditorPage } from './EditorPage.tsx'
import { EmptyEditor } from './EmptyEditor.tsx'
import { registerLayoutCommands } from './layoutCommands.ts'
import { DisplayEditor, PurePreview } from './pagesOnDemand.ts'

/** Which page stands at which address. The host may name one in its configuration. */
export function AppRoutes() {
  const route = useHostProps()?.route
  const navigate = useNavigate()

  useEffect(registerLayoutCommands, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the person may have gone elsewhere since
  useEffect(() => {
    if (route) void navigate(route)
  }, [route])

  return (
    <Suspense fallback={<BusyIndicator />}>
      <Routes>
        <Route path="/" element={<HomeRoute />} />
        <Route path="/display" element={<DisplayEditor />} />
        <Route path="/preview" element={<PurePreview />} />
        <Route path="/blank" element={null} />
        <Route path="*" element={<Navigate to="/" replace />} />
      </Routes>
    </Suspense>
  )
}

function HomeRoute() {
  const hostProps = useHostProps()
  if (!hostProps) return null
  const { displayEditor, docLocalId } = hostProps
  if (displayEditor === 'edit' && !docLocalId) return <EmptyEditor />
  return <EditorPage key={docLocalId} />
}
