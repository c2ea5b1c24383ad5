import { common, createLowlight } from 'lowlight'

/** Colours code. Loaded with the first block that shows some. */
export const highlighter = createLowlight(common)
highlighter.registerAlias({ xml: ['vue', 'html'], javascript: ['react'] })
