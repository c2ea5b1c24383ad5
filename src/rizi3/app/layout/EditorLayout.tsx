import type { Editor } from '@tiptap/core'
import { useEditorState } from '@tiptap/react'
import { type CSSProperties, Suspense, useEffect, useRef } from 'react'
import { whenIdle } from '../../../common/whenIdle.ts'
import { useCompatDialog } from '../../collab/compat/useCompatDialog.tsx'
import { LOG_IN_AGAIN } from '../../collab/connection/webSocketConnectionManager.ts'
import type { FramePlace } from '../../editing/features.ts'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import type { HostProps } from '../../shell/config/hostProps.ts'
import { hasHoverTools, isTablet, stacksColumns, viewScene } from '../../shell/config/viewScene.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { useLayoutStore } from '../../shell/layoutStore.ts'
import { Platform } from '../../shell/platform.ts'
import { useMeasuredLayout } from '../../tools/outline/measuredLayout.ts'
import { computeOutlineLayout } from '../../tools/outline/outlineLayout.ts'
import { BusyIndicator } from '../../ui/controls/BusyIndicator.tsx'
import { ErrorBoundary } from '../../ui/ErrorBoundary.tsx'
import { loadTools, onDemand } from '../../ui/onDemand.ts'
import { useCreateEditor } from '../editor/useCreateEditor.ts'
import { FramePart } from './FramePart.tsx'
import { MemoContent } from './MemoContent.tsx'
import { useTableOverhang } from './useTableOverhang.ts'

const OutlinePanel = onDemand(() => import('../../tools/outline/OutlinePanel.tsx'))

/** The first moments with a memo belong to reading and typing, in ms. */
const TOOLS_AFTER = 2000

/** The frame around a memo that is written in: what scrolls, the text, and what features put around it. */
export function EditorLayout() {
  const editor = useCreateEditor()
  const hostProps = useHostProps()
  const { pageWidth, leftInset, rightInset } = useLayoutStore()
  const scene = viewScene(hostProps)
  const scroller = useRef<HTMLDivElement>(null)
  const column = useRef<HTMLDivElement>(null)
  const hasOutline = scene === 'web' || scene === 'modal'
  const layout = useMeasuredLayout(scroller, hasOutline && editor !== null, true)
  const { reservedWidth, paddingLeft, paddingRight } = layout ?? computeOutlineLayout(0, false, false)
  useTableOverhang(column, scene === 'web' && editor !== null)
  const isLoading = useEditorStore(state => state.loading)
  const isBlocked = useEditorStore(state => state.compatBlocked)
  const yDoc = useEditorStore(state => state.yDoc)
  const provider = useEditorStore(state => state.provider)
  const compatDialog = useCompatDialog('doc', { editor, yDoc, provider })
  useEffect(() => {
    if (isLoading) return
    const timer = setTimeout(() => whenIdle(loadTools), TOOLS_AFTER)
    return () => clearTimeout(timer)
  }, [isLoading])
  if (!editor) return null

  const content = ['simple-editor-content']
  if (scene === 'web')
    content.push('simple-editor-content--web', `simple-editor-content--page-width-${pageWidth}`)
  const style = {
    '--memo-outline-reserved': `${reservedWidth}px`,
    '--memo-body-padding-left': `${paddingLeft}px`,
    '--memo-body-padding-right': `${paddingRight}px`,
    paddingLeft: leftInset,
    paddingRight: rightInset,
  } as CSSProperties
  // A new width restyles the whole memo, so the text comes once the empty frame has been measured.
  const isMeasured = !hasOutline || layout !== null || editor.view.dom.isConnected
  const part = (place: FramePlace) =>
    isMeasured && <FramePart place={place} editor={editor} scroller={scroller} column={column} />
  return (
    <div className="simple-editor-layout" style={style}>
      <div ref={scroller} className={wrapperClasses(hostProps)}>
        {hasOutline && isMeasured && (
          <ErrorBoundary fallback={null} reportType="MemoOutlineFailed">
            <Suspense>
              <OutlinePanel editor={editor} scroller={scroller} column={column} layout={layout} />
            </Suspense>
          </ErrorBoundary>
        )}
        <div className={hostProps?.isPC ? 'comment-layout' : 'select-comment-mobile-layout'}>
          <div className="simple-editor-main">
            {isLoading && <OnItsWay editor={editor} />}
            {part('beforeText')}
            <MemoContent editor={editor} isShown={isMeasured} ref={column} className={content.join(' ')} />
            {part('afterText')}
          </div>
          {part('comments')}
        </div>
      </div>
      {hasHoverTools(hostProps) && !isBlocked && part('hoverTools')}
      {part('besideText')}
      {compatDialog}
    </div>
  )
}

/** What the style sheets know of the scene and the device. */
function wrapperClasses(props: HostProps | null): string {
  const scene = viewScene(props)
  const hasOutline = scene === 'web' || scene === 'modal'
  const states = {
    'simple-editor-wrapper-hide-scroll': !hasHoverTools(props),
    'simple-editor-wrapper--with-outline': hasOutline,
    [`simple-editor-wrapper--${scene}`]: hasOutline,
    'simple-editor-wrapper--app': Platform.isApp(),
    'simple-editor-wrapper--ipad': isTablet(),
    'mobile-column-stack': stacksColumns(props),
  }
  return ['simple-editor-wrapper', ...Object.keys(states).filter(name => states[name])].join(' ')
}

/** Stands on the empty page while only the server knows what the memo holds. Writing is possible already. */
function OnItsWay({ editor }: { editor: Editor }) {
  const translate = useTranslate()
  const isEmpty = useEditorState({ editor, selector: () => editor.isEmpty })
  const isLoggedOut = useEditorStore(state => state.connectionState.error === LOG_IN_AGAIN)
  if (!isEmpty) return null
  return (
    <div className="memo-on-its-way">
      {!isLoggedOut && <BusyIndicator />}
      <p>{translate(isLoggedOut ? 'memo.waiting.for.login' : 'memo.waiting.for.connection')}</p>
    </div>
  )
}
