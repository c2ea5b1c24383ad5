import { useHostProps } from '../shell/hostConfiguration.ts'
import type { HostProps } from '../shell/hostProps.ts'
import { EditorLayout } from './EditorLayout.tsx'
import { DisplayEditor } from './pagesOnDemand.ts'
import { useOpenMemo } from './useOpenMemo.ts'

/** The page of one memo, in the form that the host asks for. */
export function EditorPage() {
  const hostProps = useHostProps()
  if (!hostProps) return null
  if (hostProps.displayEditor === 'display') return <DisplayEditor html={hostProps.displayHtml} />
  return <MemoPage props={hostProps} />
}

function MemoPage({ props }: { props: HostProps }) {
  return useOpenMemo(props) ? <EditorLayout /> : null
}
