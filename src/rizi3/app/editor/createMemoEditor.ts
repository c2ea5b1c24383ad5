import type { Editor } from '@tiptap/core'
import type * as Y from 'yjs'
import { sharedDocumentBinding } from '../../collab/binding/sharedDocumentBinding.ts'
import { remoteCarets } from '../../collab/carets/remoteCarets.ts'
import { localIdOf } from '../../editing/yjs/sharedDocument.ts'
import { EditorExtensionKit } from '../../kits/documentKit.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { mayEditNow } from '../../shell/editRight.ts'
import { translate } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { markMilestone } from '../../shell/services/telemetry.ts'
import { createPageEditor } from './createPageEditor.ts'

/**
 * Builds the editor of a shared memo, outside the page still. It lasts as long as the memo is open, over any number of
 * connections.
 */
export function createMemoEditor(yDoc: Y.Doc): Editor {
  const start = performance.now()
  console.log('[Editor Performance] 编辑器初始化开始', Date.now())
  markMilestone('subapp_editor_construct_start')

  const isAndroidApp = Platform.isApp() && Platform.isAndroid()
  const classes = ['simple-editor', 'simple-editor-instance']
  if (Platform.isApp()) classes.push('is-app')
  if (isAndroidApp) classes.push('is-android-app')

  const editor = createPageEditor({
    editable: mayEditNow(),
    editorProps: {
      // The line that is written on keeps off the edges.
      scrollThreshold: 48,
      scrollMargin: 48,
      attributes: {
        class: classes.join(' '),
        autocomplete: 'off',
        autocorrect: 'off',
        autocapitalize: 'off',
      },
    },
    extensions: [
      ...EditorExtensionKit({
        undoRedo: false,
        placeholder: () => (useEditorStore.getState().loading ? '' : translate('memo.write.something.down')),
        // Android's keyboards lose the selection when it is drawn anew.
        selectionDecoration: !isAndroidApp,
        docKey: localIdOf(yDoc),
      }),
      sharedDocumentBinding(yDoc),
      remoteCarets(yDoc),
    ],
    onCreate() {
      const duration = performance.now() - start
      const texts = [`${duration.toFixed(2)}ms`, `${(duration / 1000).toFixed(3)}s`]
      console.log('[Editor Performance] 编辑器初始化完成', Date.now(), ...texts)
      markMilestone('subapp_editor_construct_end', { durationMs: Math.round(duration) })
    },
  })
  editor.once('update', () =>
    markMilestone('subapp_editor_first_update', { docSize: editor.state.doc.content.size }),
  )
  return editor
}
