import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { HostHeightPage } from '../../editing/view/HostHeightPage.tsx'
import { hostBus } from '../../shell/bus/hostBus.ts'
import type {} from './hostDiagrams.ts'
import { DiagramCodeField } from './source/DiagramCodeField.tsx'
import { DEFAULT_DIAGRAM_LANGUAGE } from './source/diagramLanguages.ts'

/** When the page tries to get the focus, in ms after each other: the app may still be showing its view. */
const FOCUS_DELAYS = [0, 50, 150, 300, 600, 1000]

/** The page that the native app opens to edit the source of one diagram. */
export default function CodeDiagramEditorPage() {
  const [target, setTarget] = useState<{ id: string; languageType: string } | null>(null)
  const [src, setSrc] = useState('')
  const [fills, setFills] = useState(0)
  const page = useRef<HTMLDivElement>(null)
  const latest = useRef({ target, src })
  latest.current = { target, src }

  // Before the page reports its height: the app may answer that with the source.
  useLayoutEffect(() => {
    const ends = [
      hostBus.on('editor.codeDiagram.fill', ({ id, languageType, src }) => {
        if (!id) return console.warn('[CodeDiagramEditorPage] fill 缺少 id，已忽略')
        setTarget({ id, languageType: languageType || DEFAULT_DIAGRAM_LANGUAGE })
        setSrc(typeof src === 'string' ? src : '')
        setFills(count => count + 1)
      }),
      hostBus.on('editor.codeDiagram.done', message => {
        const { target, src } = latest.current
        if (!target) return
        if (message?.id && message.id !== target.id)
          return console.warn('[CodeDiagramEditorPage] done 的 id 不匹配，已忽略', message.id)
        hostBus.emit('editor.codeDiagram.result', { ...target, src })
      }),
    ]
    return () => {
      for (const end of ends) end()
    }
  }, [])

  useEffect(() => (fills ? focusField(() => page.current?.querySelector('textarea')) : undefined), [fills])

  return (
    <HostHeightPage deps={[fills]}>
      {({ scheduleReport }) => (
        <div ref={page} className="diagram-source-page">
          <DiagramCodeField
            key={fills}
            src={src}
            setSrc={next => {
              setSrc(next)
              scheduleReport()
            }}
            languageType={target?.languageType ?? DEFAULT_DIAGRAM_LANGUAGE}
          />
        </div>
      )}
    </HostHeightPage>
  )
}

/** Tries to focus the field until it works, and again whenever the page comes into view. Returns what ends that. */
function focusField(find: () => HTMLTextAreaElement | null | undefined): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const ends = new AbortController()

  function attempt([delay, ...rest]: readonly number[]) {
    clearTimeout(timer)
    if (delay === undefined) {
      if (document.visibilityState === 'visible')
        console.warn('[CodeDiagramEditorPage] 自动聚焦未生效：WebView 可能仍隐藏，或焦点在原生侧')
      return
    }
    timer = setTimeout(() => {
      const field = find()
      field?.focus()
      const isFocused = field && (field.getRootNode() as Document).activeElement === field
      if (isFocused && document.hasFocus()) ends.abort()
      else attempt(rest)
    }, delay)
  }
  const again = () => {
    if (document.visibilityState === 'visible') attempt(FOCUS_DELAYS)
  }
  document.addEventListener('visibilitychange', again, { signal: ends.signal })
  window.addEventListener('focus', again, { signal: ends.signal })
  attempt(FOCUS_DELAYS)
  return () => {
    clearTimeout(timer)
    ends.abort()
  }
}
