import type { Editor } from '@tiptap/core'
import { type OpenMemo, registeredFeatures } from '../../editing/features.ts'
import { followEditable } from '../../editing/focus/followEditable.ts'
import { setEditorEditable } from '../../editing/focus/setEditorEditable.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { mayEditNow } from '../../shell/editRight.ts'
import { i18n, translate } from '../../shell/i18n.ts'
import { followEditGrant } from '../hostCommands/editGrant.ts'
import { offerSelfTests } from '../hostCommands/selfTests.ts'
import { followStore } from './followStore.ts'
import { fillMemo } from './initialContent.ts'
import { reportPresence, showUser } from './presentPeople.ts'
import { refuseFocus, reportFocus, reportSelection } from './toolbarReports.ts'

/** Everything that runs beside an open editor, in the order in which it starts and ends. Those of features come behind. */
const COMPANIONS: Record<string, (memo: OpenMemo) => () => void> = {
  published: ({ editor }) => publish(editor),
  selfTests: ({ editor }) => offerSelfTests(editor),
  editable: ({ editor }) => followStore(mayEditNow, may => void setEditorEditable(editor, may)),
  editGrant: ({ editor }) => followEditGrant(editor),
  placeholder: ({ editor }) => syncPlaceholder(editor),
  user: ({ yDoc }) => showUser(yDoc),
  presence: ({ editor, yDoc }) => reportPresence(editor, yDoc),
  focusGrant: ({ editor }) => refuseFocus(editor),
  selection: ({ editor }) => reportSelection(editor),
  focus: ({ editor }) => reportFocus(editor),
  initialContent: ({ editor, yDoc }) => fillMemo(editor, yDoc),
  height: followHeight,
}

/** Starts what runs beside an editor. Gives back what ends it all, the editor last; one that fails stops no other. */
export function startCompanions(memo: OpenMemo): () => void {
  const ofFeatures = registeredFeatures().flatMap(({ companions }) => Object.entries(companions ?? {}))
  const started = [...Object.entries(COMPANIONS), ...ofFeatures].map(
    ([name, start]) => [name, start(memo)] as const,
  )
  const endings = [...started, ['editor', () => memo.editor.destroy()] as const]
  return () => {
    for (const [name, end] of endings) {
      try {
        end()
      } catch (error) {
        console.warn('[use-create-editor]', name, error)
      }
    }
  }
}

function publish(editor: Editor) {
  useEditorStore.getState().setEditor(editor)
  return () => {
    if (useEditorStore.getState().editor === editor) useEditorStore.getState().setEditor(null)
  }
}

/** Renders the placeholder anew once the memo has loaded, and with the accessible name when the language changes. */
function syncPlaceholder(editor: Editor) {
  const redraw = () => editor.view.updateState(editor.state)
  const speak = () => {
    editor.view.dom.ariaLabel = translate(
      editor.isEditable ? 'memo.editor.main.content.hint' : 'memo.editor.display.content.hint',
    )
    redraw()
  }
  speak()
  const endFollowing = useEditorStore.subscribe((now, before) => {
    if (now.loading !== before.loading) redraw()
  })
  const stopListening = i18n.onChange(speak)
  const endEditable = followEditable(editor, speak)
  return () => {
    endFollowing()
    endEditable()
    stopListening()
  }
}

/** An editor can be measured only after it has come into the page. */
function followHeight() {
  const timer = setTimeout(() => useEditorStore.getState().setEditorDOMObserver())
  return () => {
    clearTimeout(timer)
    useEditorStore.getState().resetEditorDOMObserver()
  }
}
