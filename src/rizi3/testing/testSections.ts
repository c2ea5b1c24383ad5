import type { Editor } from '@tiptap/core'

/** For tests: a memo of blocks such as "1 Plan" (a heading of level 1) and "text". Each has its text as its id. */
export function sections(...blocks: string[]): string {
  return blocks
    .map(block => {
      const [, level, text] = /^(?:(\d) )?(.*)$/.exec(block)!
      return level ? `<h${level} data-id="${text}">${text}</h${level}>` : `<p data-id="${text}">${text}</p>`
    })
    .join('')
}

/** For tests: the blocks that a person sees. */
export function seen({ view }: Editor): (string | null)[] {
  return [...view.dom.children].filter(block => block.getClientRects().length).map(block => block.textContent)
}
