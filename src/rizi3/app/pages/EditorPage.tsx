import { Suspense, useEffect } from 'react'
import { registeredFeatures } from '../../editing/features.ts'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import type { HostProps } from '../../shell/config/hostProps.ts'
import { BusyIndicator } from '../../ui/controls/BusyIndicator.tsx'
import { useOpenMemo } from '../editor/useOpenMemo.ts'
import { listenToHost } from '../hostCommands/listenToHost.ts'
import { EditorLayout } from '../layout/EditorLayout.tsx'
import { DisplayEditor } from './DisplayEditor.tsx'

/** The page of one memo, in the form that the host asks for. */
export function EditorPage() {
  const hostProps = useHostProps()
  if (!hostProps) return null
  const { displayEditor } = hostProps
  const Display = registeredFeatures().find(({ displays }) => displays?.[displayEditor])?.displays?.[
    displayEditor
  ]
  if (Display) {
    return (
      <Suspense fallback={<BusyIndicator />}>
        <Display />
      </Suspense>
    )
  }
  if (displayEditor === 'display') return <DisplayEditor html={hostProps.displayHtml} />
  return <MemoPage props={hostProps} />
}

function MemoPage({ props }: { props: HostProps }) {
  useEffect(listenToHost, [])
  return useOpenMemo(props) ? <EditorLayout /> : <BusyIndicator />
}
