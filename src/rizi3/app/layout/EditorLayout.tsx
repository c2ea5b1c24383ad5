import type { Editor } from '@tiptap/core'
import { useEditorState } from '@tiptap/react'
import { type CSSProperties, useRef } from 'react'
import { useCompatDialog } from '../../collab/compat/useCompatDialog.tsx'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import type { HostProps } from '../../shell/config/hostProps.ts'
import { hasHoverTools, isTablet, stacksColumns, viewScene } from '../../shell/config/viewScene.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { useLayoutStore } from '../../shell/layoutStore.ts'
import { Platform } from '../../shell/platform.ts'
import { BusyIndicator } from '../../ui/controls/BusyIndicator.tsx'
import { useCreateEditor } from '../editor/useCreateEditor.ts'
import { FramePart } from './FramePart.tsx'
import { MemoContent } from './MemoContent.tsx'
import { useTableOverhang } from './useTableOverhang.ts'

/** The frame around a memo that is written in: what scrolls, the text, and what features put around it. */
export function EditorLayout() {
  const editor = useCreateEditor()
  const hostProps = useHostProps()
  const { pageWidth, leftInset, rightInset } = useLayoutStore()
  const scene = viewScene(hostProps)
  const scroller = useRef<HTMLDivElement>(null)
  const column = useRef<HTMLDivElement>(null)
  useTableOverhang(scroller, column, [Boolean(editor), scene, pageWidth, leftInset, rightInset].join())
  const isLoading = useEditorStore(state => state.loading)
  const isBlocked = useEditorStore(state => state.compatBlocked)
  const yDoc = useEditorStore(state => state.yDoc)
  const provider = useEditorStore(state => state.provider)
  const compatDialog = useCompatDialog('doc', { editor, yDoc, provider })
  if (!editor) return null

  const content = ['simple-editor-content']
  if (scene === 'web')
    content.push('simple-editor-content--web', `simple-editor-content--page-width-${pageWidth}`)
  const insets = {
    '--memo-body-padding-left': `${leftInset}px`,
    '--memo-body-padding-right': `${rightInset}px`,
  } as CSSProperties
  const frame = { editor, scroller, column }
  return (
    <div className="simple-editor-layout" style={insets}>
      <div ref={scroller} className={wrapperClasses(hostProps)}>
        <div className={hostProps?.isPC ? 'comment-layout' : 'select-comment-mobile-layout'}>
          <div className="simple-editor-main">
            {isLoading && <OnItsWay editor={editor} />}
            <FramePart place="beforeText" {...frame} />
            <MemoContent editor={editor} ref={column} className={content.join(' ')} />
            <FramePart place="afterText" {...frame} />
          </div>
          <FramePart place="comments" {...frame} />
        </div>
      </div>
      {hasHoverTools(hostProps) && !isBlocked && <FramePart place="hoverTools" {...frame} />}
      <FramePart place="besideText" {...frame} />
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
  if (!isEmpty) return null
  return (
    <div className="memo-on-its-way">
      <BusyIndicator />
      <p>{translate('memo.waiting.for.connection')}</p>
    </div>
  )
}
