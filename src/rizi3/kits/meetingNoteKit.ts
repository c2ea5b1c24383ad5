import { Extension, type Extensions } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { featureExtensions } from '../editing/features.ts'
import { installEditGrantGuard } from '../editing/focus/editGrant.ts'
import { EditorKeys } from '../editing/keyboard/editorKeys.ts'
import { DocumentLink } from '../editing/links/documentLink.ts'
import { DrawnSelection } from '../editing/selection/drawnSelection.ts'
import { Placeholder } from '../editing/view/placeholder.ts'
import { useEditorStore } from '../shell/editorStore.ts'
import { TablesAsLines } from './tablesAsLines.ts'
import { TEXT_LOOKS, textBlocks } from './textParts.ts'

declare module '../editing/features.ts' {
  interface KitOptions {
    meetingNote: MeetingNoteKitOptions
  }
}

interface MeetingNoteKitOptions {
  /** Invites to write in empty notes. */
  placeholder?: () => string
  /** Whether the host lets this person write now, as the editor store knows it. */
  isEditGranted?: () => boolean
}

/** Everything that the notes of a meeting card can hold and do, in the order of the document kit. */
export function MeetingNoteExtensionKit(options: MeetingNoteKitOptions = {}): Extensions {
  const { placeholder, isEditGranted } = options
  return [
    ...textBlocks({ codeBlock: false }),
    ...TEXT_LOOKS,
    Placeholder.configure({
      ...(placeholder && { text: placeholder }),
      includesNested: false,
      showsWhenReadOnly: true,
    }),
    DocumentLink.configure({ context: 'AI_MEETING' }),
    DrawnSelection,
    TablesAsLines,
    ...featureExtensions('meetingNote', options),
    EditorKeys,
    ...(isEditGranted ? [editGrant(isEditGranted)] : []),
  ]
}

/** A touch into the notes brings up no keyboard while the host doesn't grant writing. */
function editGrant(isGranted: () => boolean) {
  const grant = { isGranted, subscribe: useEditorStore.subscribe }
  return Extension.create({
    name: 'editGrant',
    addProseMirrorPlugins() {
      return [new Plugin({ view: () => ({ destroy: installEditGrantGuard(this.editor, grant) }) })]
    },
  })
}
