import type { Editor, Range } from '@tiptap/core'
import { copyAnchorLink } from '../../collab/anchors/commentServices.ts'
import { translate } from '../../shell/i18n.ts'
import { showHostToast } from '../../shell/services/hostToast.ts'

/** Has the host copy a link to a place in the memo, the selection unless one is given, and says how that went. */
export async function copyLink(editor: Editor, range?: Range) {
  const outcome = await copyAnchorLink(editor, range).catch(() => 'failed' as const)
  if (editor.isDestroyed) return
  if (outcome === 'ok') showHostToast(translate('memo.anchor.link.copied.label'), 'success')
  else showHostToast(translate('memo.anchor.link.unsupported.label'), 'error')
}
