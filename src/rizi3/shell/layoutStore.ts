import { create } from 'zustand'

/** How wide the text of a memo may grow in the web scene. */
export const PAGE_WIDTHS = ['standard', 'wide', 'full'] as const

export type PageWidth = (typeof PAGE_WIDTHS)[number]

/** How the host wants the page laid out. */
interface LayoutState {
  /** The host takes part in the document outline. */
  hostSyncsOutline: boolean
  pageWidth: PageWidth
  /** How far a panel of the host covers the page at each edge, in px. */
  leftInset: number
  rightInset: number
}

export const useLayoutStore = create<LayoutState>()(() => ({
  hostSyncsOutline: false,
  pageWidth: 'standard',
  leftInset: 0,
  rightInset: 0,
}))

/** Whether the host wants to see the memo without its comments. */
export const useCommentViewStore = create<{ commentsHidden: boolean }>()(() => ({ commentsHidden: false }))
