import { create } from 'zustand'

interface InlineDiagram {
  id: string | null
  /** Where the last view of its source had the caret. */
  caret: number | null
}

/** The diagram whose source is open in its card. Others may move the block, and with it end the card's view. */
export const useInlineDiagram = create<InlineDiagram>()(() => ({ id: null, caret: null }))
