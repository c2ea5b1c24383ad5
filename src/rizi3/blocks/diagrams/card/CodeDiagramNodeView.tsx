import { NodeSelection } from '@tiptap/pm/state'
import type { ReactNodeViewProps } from '@tiptap/react'
import { ArrowLeft, Check } from 'lucide-react'
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { focusBehindBlock } from '../../../editing/focus/focusBehindBlock.ts'
import { useEditorEditable } from '../../../editing/focus/followEditable.ts'
import { isFeatureEnabled } from '../../../shell/config/features.ts'
import { useHostProps } from '../../../shell/config/hostConfiguration.ts'
import { useTranslate } from '../../../shell/i18n.ts'
import { Platform } from '../../../shell/platform.ts'
import { Button } from '../../../ui/controls/Button.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { useNearViewport } from '../../../ui/scrolling/nearViewport.ts'
import { useBlockCaption } from '../../caption/useBlockCaption.ts'
import { BindCardTapAndPress } from '../../cards/CardShield.tsx'
import { svgCache } from '../picture/diagramPictures.ts'
import { useMermaidSvg } from '../picture/useMermaidSvg.ts'
import { DiagramSourceEditor } from '../source/DiagramSourceEditor.tsx'
import { useCodeDiagramData } from '../source/useCodeDiagramData.ts'
import { useCodeDiagramHostSync } from '../source/useCodeDiagramHostSync.ts'
import { CodeDiagramCard } from './CodeDiagramCard.tsx'
import { useInlineDiagram } from './inlineDiagram.ts'
import type { SaveStatus } from './useDiagramAutosave.ts'
import { useDiagramDraft } from './useDiagramDraft.ts'

const ERROR_DELAY = 600

interface CodeDiagramNodeViewProps extends Pick<ReactNodeViewProps, 'editor' | 'node' | 'getPos'> {
  /** The block's element. */
  root: RefObject<HTMLElement | null>
}

/** A diagram in a memo: its picture, and on the web its source when somebody writes in it. */
export default function CodeDiagramNodeView({ editor, node, getPos, root }: CodeDiagramNodeViewProps) {
  const isSupported = isFeatureEnabled('CODE_DIAGRAM', useHostProps())
  const isEditable = useEditorEditable(editor)
  const isApp = Platform.isApp()
  const id: string = node.attrs.id || ''
  const isEditing = useInlineDiagram(state => state.id === id && id !== '') && isSupported

  const diagram = useCodeDiagramData(editor, node, { alignAttrs: !isEditing })
  const { data, readData, persistAttrsSnapshot } = diagram
  const askHost = useCodeDiagramHostSync({ enabled: isApp, nodeId: id, ...diagram })
  const field = useRef<HTMLDivElement>(null)
  const { draft, setSource, start, status, flush } = useDiagramDraft({
    enabled: isEditing,
    element: field,
    ...diagram,
  })

  const [preview, setPreview] = useState<HTMLElement | null>(null)
  const isNear = useNearViewport(preview)
  const isDrawn = data.languageType === 'mermaid' && data.src.trim() !== ''
  const picture = useMermaidSvg(isDrawn ? data.src : '', {
    keepPrevious: true,
    errorDelayMs: ERROR_DELAY,
    deferred: isEditing || !isNear,
    isPreferred: () => isInView(preview),
  })
  const draftPicture = useMermaidSvg(isEditing && draft.languageType === 'mermaid' ? draft.src : '', {
    cache: false,
    keepPrevious: true,
    isPreferred: () => true,
  })

  const captionHost = useBlockCaption(editor, getPos, node, root)
  useNotDraggable(isEditing, field)

  // Letters that went to the memo would stand below the card.
  const isOpening = useRef(false)
  useLayoutEffect(() => {
    const source = isEditing ? field.current?.querySelector('textarea') : null
    if (!source) return undefined
    if (isOpening.current) source.focus()
    isOpening.current = false
    // A colleague may have moved the block: writing goes on in its new view, as soon as the old one has gone.
    const timer = setTimeout(() => {
      const { caret } = useInlineDiagram.getState()
      if (caret === null || document.activeElement !== document.body) return
      source.focus()
      source.setSelectionRange(caret, caret)
    })
    return () => {
      clearTimeout(timer)
      useInlineDiagram.setState({ caret: source.selectionEnd })
    }
  }, [isEditing])

  function edit() {
    if (!isEditable || isApp || !isSupported) return
    const position = getPos()
    if (position === undefined) return
    editor.view.dispatch(editor.state.tr.setSelection(NodeSelection.create(editor.state.doc, position)))
    start()
    isOpening.current = true
    useInlineDiagram.setState({ id, caret: null })
    editor.once('destroy', () => useInlineDiagram.setState({ id: null }))
  }

  function saveAndExit() {
    flush()
    persistAttrsSnapshot(readData())
    if (draftPicture.svg) svgCache.set(draftPicture.svgSrc, draftPicture.svg)
    useInlineDiagram.setState({ id: null })
    focusBehindBlock(editor, id)
  }

  return (
    <BindCardTapAndPress>
      {isEditing ? (
        // biome-ignore lint/a11y/noStaticElementInteractions: it keeps events from the memo around it
        <div
          ref={field}
          className="diagram-card is-editing"
          contentEditable={false}
          data-drag-preview=""
          onMouseDown={event => event.stopPropagation()}
          onKeyDown={event => {
            event.stopPropagation()
            // Tab indents the source.
            if (event.key === 'Escape') saveAndExit()
          }}
          onKeyUp={event => event.stopPropagation()}
        >
          <header>
            <Button data-style="ghost" data-size="small" onClick={saveAndExit}>
              <Icon icon={ArrowLeft} size={14} />
              <SaveExitLabel />
            </Button>
            <DiagramSaveStatus status={status} />
          </header>
          <DiagramSourceEditor
            src={draft.src}
            setSrc={setSource}
            languageType={draft.languageType}
            isReadOnly={!isEditable}
            mermaidSvg={draftPicture.svg}
            mermaidError={draftPicture.errorMsg}
            mermaidErrorKind={draftPicture.errorKind}
          />
        </div>
      ) : (
        <CodeDiagramCard
          editor={editor}
          getPos={getPos}
          root={root}
          setPreview={setPreview}
          nodeId={id}
          data={data}
          picture={picture}
          isEditable={isEditable}
          isSupported={isSupported}
          onEdit={isApp ? askHost : edit}
        />
      )}
      <div ref={captionHost} className="block-caption-host" />
    </BindCardTapAndPress>
  )
}

function SaveExitLabel() {
  return useTranslate()('editor.mindmap.save.exit')
}

function DiagramSaveStatus({ status }: { status: SaveStatus }) {
  const translate = useTranslate()
  if (status === 'idle') return null
  if (status === 'dirty') return <span className="diagram-save-status is-dirty" />
  const isSaving = status === 'saving'
  return (
    <span className="diagram-save-status" role="status">
      {isSaving ? <i className="diagram-spinner" /> : <Icon icon={Check} size={14} />}
      {translate(isSaving ? 'common.saving.label' : 'common.saved.status.label')}
    </span>
  )
}

/** Whoever selects text in a source doesn't drag the block. */
function useNotDraggable(isActive: boolean, element: RefObject<HTMLElement | null>) {
  useEffect(() => {
    const block = isActive ? element.current?.closest<HTMLElement>('[draggable="true"]') : null
    if (!block) return undefined
    block.draggable = false
    return () => {
      block.draggable = true
    }
  }, [isActive, element])
}

function isInView(element: Element | null): boolean {
  const box = element?.getBoundingClientRect()
  return box !== undefined && box.bottom > 0 && box.top < innerHeight
}
