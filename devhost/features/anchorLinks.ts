import { type MemoAddress, writeMemoAddress } from '../client/memoAddress.ts'
import type { HostFeature } from '../feature.ts'

let copied = ''

/** Links to a place in a memo: the host puts them on the clipboard, and opens them in the memo. */
export const anchorLinks: HostFeature = {
  title: 'Links to a place',
  configuration: ({ anchor }) => (anchor ? { anchor } : {}),
  buttons: ({ view }, send) => [
    // Only the native app has a button for it; the web page offers its own.
    ...(view === 'web' || view === 'shadow'
      ? []
      : [{ label: 'Copy a link to the selection', run: () => send('editor.anchorLink.copy', {}) }]),
    { label: 'Go to the copied place', run: () => send('editor.scroll.toAnchor', { anchor: copied }) },
  ],
  answers: (_person, memo) => ({
    async 'editor.anchorLink.copy'({ anchor }) {
      copied = String(anchor)
      await navigator.clipboard.writeText(addressOf({ ...memo, anchor: copied }))
      return { code: 0, ok: true }
    },
  }),
}

const addressOf = (memo: MemoAddress) => new URL(writeMemoAddress(memo), location.href).href
