import { create } from 'zustand'

/** The diagram whose source is open in its card. Others may move the block, and with it end the card's view. */
export const useInlineDiagram = create<{ id: string | null }>()(() => ({ id: null }))
