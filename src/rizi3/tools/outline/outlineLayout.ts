export type OutlineMode = 'full' | 'ellipsis' | 'icon'

/** How the outline and the text share the width of the page, in px. */
export interface OutlineLayout {
  mode: OutlineMode
  /** Kept free for the outline beside the text. */
  reservedWidth: number
  paddingLeft: number
  paddingRight: number
}

interface LayoutOptions {
  /** A panel of the host stands at that side. */
  leftDocked?: boolean
  rightDocked?: boolean
  /** Blocks have handles in the left margin. */
  blockTools?: boolean
  previousMode?: OutlineMode
}

/** From the widest to the narrowest. */
const MODE_WIDTHS: Readonly<Record<OutlineMode, number>> = { full: 220, ellipsis: 150, icon: 0 }
const MODES = Object.keys(MODE_WIDTHS) as OutlineMode[]
const DOCKED_GUTTER = 24
const MIN_PADDING = 20
const MAX_PADDING = 64
const BLOCK_TOOLS_GUTTER = 64
const CONTENT_WIDTH = 760
/** Extra width before a wider mode comes back, so that the outline doesn't flicker while a window is resized. */
const WIDENING_MARGIN = 40
const ICON_RAIL_WIDTH = 12
/** Between the outline and the text. */
const PANEL_GAP = 16

export function computeOutlineLayout(
  containerWidth: number,
  mayReserve: boolean,
  hasHeadings: boolean,
  { leftDocked = false, rightDocked = false, blockTools = false, previousMode }: LayoutOptions = {},
): OutlineLayout {
  const width = Number.isFinite(containerWidth) ? Math.max(0, containerWidth) : 0
  const toolGutter = blockTools ? BLOCK_TOOLS_GUTTER : 0
  const rightMin = rightDocked ? DOCKED_GUTTER : MIN_PADDING
  const rightMax = rightDocked ? DOCKED_GUTTER : MAX_PADDING

  const fits = (mode: OutlineMode) => {
    const isWider = previousMode && MODE_WIDTHS[mode] > MODE_WIDTHS[previousMode]
    const needed = MODE_WIDTHS[mode] + Math.max(DOCKED_GUTTER, toolGutter) + rightMin + CONTENT_WIDTH
    return width >= needed + (isWider ? WIDENING_MARGIN : 0)
  }
  const mode = (hasHeadings && MODES.find(each => each !== 'icon' && fits(each))) || 'icon'
  const reservedWidth = mayReserve ? MODE_WIDTHS[mode] : 0
  const isLeftDocked = reservedWidth > 0 || leftDocked
  const rail = hasHeadings && !reservedWidth ? ICON_RAIL_WIDTH + MIN_PADDING : 0
  const leftMin = Math.max(isLeftDocked ? DOCKED_GUTTER : MIN_PADDING, rail, toolGutter)
  const leftMax = Math.max(isLeftDocked ? DOCKED_GUTTER : MAX_PADDING, rail, toolGutter)

  const spread = leftMax - leftMin + (rightMax - rightMin)
  const free = width - reservedWidth - CONTENT_WIDTH - leftMin - rightMin
  const share = spread ? Math.min(Math.max(free / spread, 0), 1) : 0
  return {
    mode,
    reservedWidth,
    paddingLeft: leftMin + (leftMax - leftMin) * share,
    paddingRight: rightMin + (rightMax - rightMin) * share,
  }
}

/** How much of the headings shows in a margin of this width. */
export function outlineModeForWidth(width: number): OutlineMode {
  return MODES.find(mode => mode !== 'icon' && width >= MODE_WIDTHS[mode] + PANEL_GAP) ?? 'icon'
}
