import type { Editor, Range } from '@tiptap/core'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { encodeAnchorLink } from './anchorLinkFormat.ts'
import { buildAnchorFromRange } from './anchorLinkPlace.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface Asked {
    /** The host makes a link of the anchor and puts it on the clipboard. */
    'editor.anchorLink.copy': { question: { anchor: string }; reply: { ok?: boolean } }
  }
}

/** How long the host may take, in ms. */
const TIMEOUT = 5000

/** Has the host copy a link to a range, or to the selection. */
export async function copyAnchorLink(
  editor: Editor,
  range: Range = editor.state.selection,
): Promise<'ok' | 'failed' | 'unsupported'> {
  const anchor = editor.isDestroyed ? null : buildAnchorFromRange(editor.state.doc, range)
  if (!anchor) return 'unsupported'
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeout = new Promise<null>(resolve => {
    timer = setTimeout(resolve, TIMEOUT, null)
  })
  try {
    const question = { anchor: encodeAnchorLink(anchor) }
    const reply = await Promise.race([hostBus.emitAsync('editor.anchorLink.copy', question), timeout])
    return reply?.ok === true ? 'ok' : 'failed'
  } catch (error) {
    console.warn('[anchorLink]', error)
    return 'failed'
  } finally {
    clearTimeout(timer)
  }
}
