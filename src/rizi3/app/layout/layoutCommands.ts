import { hostBus } from '../../shell/bus/hostBus.ts'
import type { ToolbarCommand } from '../../shell/bus/hostEvents.ts'
import { PAGE_WIDTHS, type PageWidth, useCommentViewStore, useLayoutStore } from '../../shell/layoutStore.ts'

/** What the host's layout commands do. */
const COMMANDS: Record<string, (payload: ToolbarCommand['payload']) => void> = {
  'editor.layout.outline.get': () => useLayoutStore.setState({ hostSyncsOutline: true }),
  'editor.layout.pageWidth': ({ pagewidth }) =>
    useLayoutStore.setState({ pageWidth: toPageWidth(pagewidth) }),
  'editor.layout.leftInset': ({ leftInset }) => useLayoutStore.setState({ leftInset: toInset(leftInset) }),
  'editor.layout.rightInset': ({ rightInset }) =>
    useLayoutStore.setState({ rightInset: toInset(rightInset) }),
  'editor.comment.visibility': ({ hidden }) =>
    useCommentViewStore.setState({ commentsHidden: Boolean(hidden) }),
}

/** Lets the host lay out the page until the returned function is called. */
export function registerLayoutCommands(): () => void {
  const end = hostBus.on('toolbar.command.atomic', ({ commandId, payload }) =>
    COMMANDS[commandId]?.(payload ?? {}),
  )
  return () => {
    useLayoutStore.setState({ hostSyncsOutline: false })
    end()
  }
}

function toPageWidth(value: unknown): PageWidth {
  return PAGE_WIDTHS.find(width => width === value) ?? 'standard'
}

function toInset(value: unknown): number {
  const pixels = Number(value)
  return pixels > 0 && Number.isFinite(pixels) ? pixels : 0
}
