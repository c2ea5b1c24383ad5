import type { Editor } from '@tiptap/core'
import { CircleAlert, Download, Maximize2, Pencil, Workflow } from 'lucide-react'
import { type RefObject, Suspense, useEffect, useRef, useState } from 'react'
import { useCommentTime } from '../../../collab/anchors/formatCommentTime.ts'
import { focusBehindBlock } from '../../../editing/focus/focusBehindBlock.ts'
import { dismissEditorFocus, suppressFocusEffects } from '../../../editing/focus/focusGuards.ts'
import { hostBus } from '../../../shell/bus/hostBus.ts'
import { showsInlineCardActions, useIsQuickMode } from '../../../shell/config/modes.ts'
import { useTranslate } from '../../../shell/i18n.ts'
import { Platform } from '../../../shell/platform.ts'
import { IconButton } from '../../../ui/controls/IconButton.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { onDemand } from '../../../ui/onDemand.ts'
import { showToast } from '../../../ui/overlays/showToast.ts'
import { offerCardActions, onCardToolbarAction } from '../../cards/cardElement.ts'
import { CardMoreButton } from '../../cards/cardMenu.ts'
import { useCardLongPressMenu } from '../../cards/cardMenuHooks.ts'
import { countDiagramNodes } from '../picture/countDiagramNodes.ts'
import { DiagramSvgView } from '../picture/DiagramSvgView.tsx'
import { diagramPng, downloadDiagramImage, measureFittedSvgSize } from '../picture/diagramImage.ts'
import type { MermaidPicture } from '../picture/useMermaidSvg.ts'
import { diagramErrorText } from '../source/DiagramSourceEditor.tsx'
import { diagramLanguageName } from '../source/diagramLanguages.ts'
import type { CodeDiagramData } from '../source/sidecar.ts'

const DiagramFullscreenViewer = onDemand(() => import('../viewer/DiagramFullscreenViewer.tsx'))

const MOST_HEIGHT = 448
/** A second press within so many ms is no second download. */
const DOWNLOAD_PAUSE = 1000

interface CodeDiagramCardProps {
  editor: Editor
  getPos(): number | undefined
  /** The block's element, which describes the card. */
  root: RefObject<HTMLElement | null>
  setPreview(element: HTMLElement | null): void
  nodeId: string
  data: CodeDiagramData
  picture: MermaidPicture
  isEditable: boolean
  /** The host's configuration allows diagrams. */
  isSupported: boolean
  onEdit(): void
}

const ICONS = { edit: Pencil, download: Download, fullscreen: Maximize2 } as const
type Action = keyof typeof ICONS

/** The picture of a diagram with what can be done with it. */
export function CodeDiagramCard(props: CodeDiagramCardProps) {
  const { editor, getPos, root, setPreview, nodeId, data, picture, isEditable, isSupported, onEdit } = props
  const translate = useTranslate()
  const editTime = useCommentTime(data.lastEditTime)
  const isQuick = useIsQuickMode()
  const isApp = Platform.isApp()
  const preview = useRef<HTMLDivElement>(null)
  const lastDownload = useRef(Number.NEGATIVE_INFINITY)
  const [viewerWidth, setViewerWidth] = useState<{ cardWidth?: number } | null>(null)
  const isMermaid = data.languageType === 'mermaid'
  const hasSource = data.src.trim() !== ''
  const drawing = () => preview.current?.querySelector('svg') ?? null

  const mayAct = isSupported && !isQuick
  const hasPicture = hasSource && picture.svg !== ''
  const isPossible: Record<Action, boolean> = {
    edit: mayAct && isEditable && nodeId !== '',
    download: mayAct && hasPicture,
    fullscreen: mayAct && hasPicture,
  }
  const enabledActions = (Object.keys(isPossible) as Action[]).filter(action => isPossible[action])

  async function download() {
    const svg = drawing()
    const now = performance.now()
    if (!svg || now - lastDownload.current < DOWNLOAD_PAUSE) return
    lastDownload.current = now
    try {
      if (!isApp) return await downloadDiagramImage(svg)
      const image = (await diagramPng(svg)).toDataURL('image/png')
      const file = { fileName: 'diagram', mimeType: 'image/png' }
      hostBus.emit('editor.codeDiagram.download', { id: nodeId, ...file, data: image })
    } catch (error) {
      console.warn('[CodeDiagram] 导出图片失败:', error)
      showToast(translate('memo.diagram.download.failed'))
    }
  }

  const run: Record<Action, () => void> = {
    edit: onEdit,
    download: () => void download(),
    fullscreen() {
      if (isApp) hostBus.emit('editor.codeDiagram.fullscreen', { id: nodeId, svg: picture.svg })
      else setViewerWidth({ cardWidth: measureFittedSvgSize(drawing())?.width })
    },
  }
  const act = (action: string) => {
    if (enabledActions.includes(action as Action)) run[action as Action]()
  }
  const latest = useRef(act)
  latest.current = act
  useEffect(() => {
    const element = root.current!
    const end = onCardToolbarAction(element, action => latest.current(action))
    return () => {
      end()
      offerCardActions(element, { edit: false, download: false, fullscreen: false })
    }
  }, [root])

  useEffect(() => offerCardActions(root.current!, isPossible))
  const menu = useCardLongPressMenu({
    editor,
    getPos,
    rootRef: root,
    nodeType: 'codeDiagram',
    enabledActions,
    editable: isEditable && !isQuick,
  })

  const nodes = countDiagramNodes(picture.svg)
  const facts = [
    diagramLanguageName(data.languageType),
    nodes > 0 && translate('memo.mindmap.node.count', { count: nodes }),
    data.lastEditTime > 0 && editTime,
  ]
  const meta = facts.filter(Boolean).join(' · ')
  // Elsewhere a click selects the block.
  const opens = isPossible.fullscreen && (isApp || !isEditable)
  const error = isMermaid && hasSource && picture.errorMsg

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the same stands in the card's toolbar
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same stands in the card's toolbar
    <div
      className={`diagram-card ${menu.longPress.className ?? ''}`}
      contentEditable={false}
      data-block-card=""
      data-drag-preview=""
      onMouseDownCapture={event => {
        if (isApp) {
          event.stopPropagation()
          event.preventDefault()
          if (mayAct) dismissEditorFocus()
        }
        suppressFocusEffects(400)
      }}
      onClick={() => isApp && isEditable && act('fullscreen')}
    >
      {menu.visible && <MoreButton onTrigger={menu.trigger} />}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the same stands in the card's toolbar */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same stands in the card's toolbar */}
      <div
        ref={element => {
          preview.current = element
          setPreview(element)
        }}
        className={`diagram-preview ${opens ? 'is-clickable' : ''}`}
        onClick={() => !isEditable && act('fullscreen')}
      >
        {!hasSource || !isMermaid ? (
          <Icon icon={Workflow} size={32} />
        ) : (
          <>
            {picture.svg && <DiagramSvgView svg={picture.svg} maxHeight={MOST_HEIGHT} />}
            {!picture.svg && !error && <i className="diagram-spinner is-large" aria-busy="true" />}
            {error && (
              <span className="diagram-error" title={picture.errorMsg}>
                <Icon icon={CircleAlert} />
                {translate(diagramErrorText(picture.errorKind))}
              </span>
            )}
          </>
        )}
      </div>
      <footer title={meta}>
        <Icon icon={Workflow} size={14} />
        <span>{meta}</span>
        {showsInlineCardActions() &&
          (['download', 'fullscreen', 'edit'] as const)
            .filter(action => isPossible[action])
            .map(action => (
              <IconButton
                key={action}
                icon={ICONS[action]}
                label={translate(`common.${action}.label`)}
                data-export-exclude=""
                onClick={event => {
                  event.stopPropagation()
                  act(action)
                }}
              />
            ))}
      </footer>
      {viewerWidth && (
        <Suspense>
          <DiagramFullscreenViewer
            svg={picture.svg}
            cardWidth={viewerWidth.cardWidth}
            onClose={() => {
              setViewerWidth(null)
              focusBehindBlock(editor, nodeId)
            }}
          />
        </Suspense>
      )}
    </div>
  )
}

function MoreButton({ onTrigger }: { onTrigger(): void }) {
  const latest = useRef(onTrigger)
  latest.current = onTrigger
  const host = useRef<HTMLSpanElement>(null)
  useEffect(() => {
    const { el, destroy } = CardMoreButton(() => latest.current())
    host.current!.append(el)
    return destroy
  }, [])
  return <span ref={host} />
}
