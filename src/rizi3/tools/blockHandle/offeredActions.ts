import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type BlockAction, getBlockActions } from '../../blocks/actions/getBlockActions.ts'
import { isAnchorLinkEnabled } from '../../collab/anchorLinks/isAnchorLinkEnabled.ts'
import { isCommentAvailable } from '../../collab/anchors/commentServices.ts'
import { useEditorStore } from '../../shell/editorStore.ts'

/** What the menu of a block can do now: nothing while files are chosen for it, for example. */
export function offeredActions(editor: Editor, { type, attrs }: Node): Set<BlockAction> {
  return getBlockActions(type.name, attrs, {
    editable: mayWrite(editor),
    commentAvailable: isCommentAvailable(editor),
    anchorSupported: isAnchorLinkEnabled(),
  })
}

export const mayWrite = (editor: Editor) => editor.isEditable && !useEditorStore.getState().compatBlocked
