import { type CSSProperties, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import CodeEditorModule from 'react-simple-code-editor'
import { movedOffset } from '../../../../common/mergeText.ts'
import { useTranslate } from '../../../shell/i18n.ts'
import { isDark, watchTheme } from '../../../ui/theme.ts'
import { getMermaidThemeVars } from './diagramThemes.ts'
import { highlightDiagramSource } from './highlightDiagramSource.ts'

// A CommonJS module: whether its default export is unwrapped depends on who bundles it.
const CodeEditor =
  (CodeEditorModule as unknown as { default?: typeof CodeEditorModule }).default ?? CodeEditorModule

interface DiagramCodeFieldProps {
  src: string
  setSrc(src: string): void
  languageType: string
  isReadOnly?: boolean
}

const FONT: CSSProperties = {
  minHeight: '100%',
  fontFamily: 'ui-monospace, SFMono-Regular, Menlo, Consolas, monospace',
  fontSize: 14,
  lineHeight: 1.6,
}

/** The source of a diagram as colored text that can be written in. */
export function DiagramCodeField({ src, setSrc, languageType, isReadOnly }: DiagramCodeFieldProps) {
  const label = useTranslate()('memo.diagram.source')
  const dark = useSyncExternalStore(watchTheme, isDark)
  const scroller = useRef<HTMLDivElement>(null)
  const editor = useRef<React.ComponentRef<typeof CodeEditor>>(null)
  /** What was written here last: all else comes from others. */
  const written = useRef(src)
  const field = scroller.current?.querySelector('textarea')
  // Read before React gives the field its new text, which puts the caret at its end.
  const selection =
    field && src !== written.current
      ? [field.selectionStart, field.selectionEnd].map(offset => movedOffset(offset, field.value, src))
      : null

  useLayoutEffect(() => {
    if (src === written.current) return
    written.current = src
    if (!field || !selection) return
    const [start, end] = selection
    field.setSelectionRange(start, end)
    // Otherwise undoing what was typed here would take back what the others wrote, too.
    editor.current!.session = {
      history: { stack: [{ value: src, selectionStart: start, selectionEnd: end, timestamp: 0 }], offset: 0 },
    }
  })

  // The code editor has no property for it.
  useLayoutEffect(() => {
    scroller.current!.querySelector('textarea')!.ariaLabel = label
  }, [label])

  return (
    <div
      ref={scroller}
      className={`code-diagram-scroll code-diagram-lang-${languageType}`}
      style={getMermaidThemeVars(languageType, dark) as CSSProperties}
      // The code editor indents and undoes in a field that is only read, too.
      onKeyDownCapture={event => isReadOnly && event.stopPropagation()}
    >
      <CodeEditor
        ref={editor}
        value={src}
        onValueChange={next => {
          written.current = next
          setSrc(next)
        }}
        highlight={text => highlightDiagramSource(text, languageType)}
        padding={12}
        textareaClassName="diagram-code-textarea"
        preClassName="diagram-code-pre"
        style={FONT}
        readOnly={isReadOnly}
      />
    </div>
  )
}
