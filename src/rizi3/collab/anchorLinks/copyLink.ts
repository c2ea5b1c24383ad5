import type { Editor, Range } from '@tiptap/core'
import { collapseSelection } from '../../editing/focus/clearEditorSelection.ts'
import { translate } from '../../shell/i18n.ts'
import { showHostToast } from '../../shell/services/hostToast.ts'

/** Has the host copy a link to a place in the memo, the selection unless one is given, and says how that went. */
export async function copyLink(editor: Editor, range?: Range) {
  const outcome = await import('./copyAnchorLink.ts')
    .then(({ copyAnchorLink }) => copyAnchorLink(editor, range))
    .catch(() => 'failed')
  if (editor.isDestroyed) return
  if (outcome !== 'ok') return showHostToast(translate('memo.anchor.link.unsupported.label'), 'error')
  showHostToast(translate('memo.anchor.link.copied.label'), 'success')
  if (!range) collapseSelection(editor.view)
}
