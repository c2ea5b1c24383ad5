import type { Editor } from '@tiptap/core'
import { useEditorState } from '@tiptap/react'
import { type CSSProperties, useRef } from 'react'
import { useCompatDialog } from '../../collab/compat/useCompatDialog.tsx'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { viewScene } from '../../shell/config/viewScene.ts'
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
  const scene = viewScene(useHostProps())
  const { pageWidth, leftInset, rightInset } = useLayoutStore()
  const scroller = useRef<HTMLDivElement>(null)
  const column = useRef<HTMLDivElement>(null)
  useTableOverhang(scroller, column, [Boolean(editor), scene, pageWidth, leftInset, rightInset].join())
  const isLoading = useEditorStore(state => state.loading)
  const yDoc = useEditorStore(state => state.yDoc)
  const provider = useEditorStore(state => state.provider)
  const compatDialog = useCompatDialog('doc', { editor, yDoc, provider })
  if (!editor) return null

  const wrapper = ['simple-editor-wrapper', `simple-editor-wrapper--${Platform.isApp() ? 'app' : scene}`]
  const content = ['simple-editor-content']
  if (scene === 'web')
    content.push('simple-editor-content--web', `simple-editor-content--page-width-${pageWidth}`)
  const insets = {
    '--memo-body-padding-left': `${leftInset}px`,
    '--memo-body-padding-right': `${rightInset}px`,
  } as CSSProperties
  return (
    <div className="simple-editor-layout" style={insets}>
      <div ref={scroller} className={wrapper.join(' ')}>
        <div className="simple-editor-main">
          {isLoading && <OnItsWay editor={editor} />}
          <FramePart place="beforeText" editor={editor} />
          <MemoContent editor={editor} ref={column} className={content.join(' ')} />
          <FramePart place="afterText" editor={editor} />
        </div>
      </div>
      <FramePart place="besideText" editor={editor} />
      {compatDialog}
    </div>
  )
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
