import { CircleAlert } from 'lucide-react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { DiagramSvgView } from '../picture/DiagramSvgView.tsx'
import type { DiagramErrorKind } from '../picture/diagramPictures.ts'
import { DiagramCodeField } from './DiagramCodeField.tsx'

interface DiagramSourceEditorProps {
  src: string
  setSrc(src: string): void
  languageType: string
  isReadOnly: boolean
  mermaidSvg: string
  mermaidError: string
  mermaidErrorKind: DiagramErrorKind
}

/** The source of a diagram, and beside it what becomes of it. */
export function DiagramSourceEditor({
  src,
  setSrc,
  languageType,
  isReadOnly,
  mermaidSvg,
  mermaidError,
  mermaidErrorKind,
}: DiagramSourceEditorProps) {
  const translate = useTranslate()
  const isDrawn = languageType === 'mermaid'
  return (
    <div className={`diagram-editor ${isDrawn ? '' : 'is-undrawn'}`}>
      <div className="diagram-editor-source">
        <DiagramCodeField src={src} setSrc={setSrc} languageType={languageType} isReadOnly={isReadOnly} />
        {isDrawn && mermaidError && (
          <div className="diagram-editor-error" role="alert">
            <Icon icon={CircleAlert} />
            <strong>{translate(diagramErrorText(mermaidErrorKind))}</strong>
            <pre>{mermaidError}</pre>
          </div>
        )}
      </div>
      {isDrawn && (
        <div className={`diagram-editor-result ${mermaidError ? 'is-outdated' : ''}`}>
          <DiagramSvgView svg={mermaidSvg} fit="stretch" />
        </div>
      )}
    </div>
  )
}

export const diagramErrorText = (kind: DiagramErrorKind) =>
  kind === 'import' ? 'memo.diagram.import.error' : 'memo.diagram.syntax.error'
