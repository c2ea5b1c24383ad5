import { cdp } from 'vitest/browser'

/** Writes a word as input methods do, one more letter at a time. */
export async function compose(word: string) {
  for (let end = 1; end <= word.length; end++)
    await cdp().send('Input.imeSetComposition', {
      text: word.slice(0, end),
      selectionStart: end,
      selectionEnd: end,
    })
  await cdp().send('Input.insertText', { text: word })
}
