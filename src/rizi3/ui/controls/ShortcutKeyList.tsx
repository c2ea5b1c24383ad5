import { Fragment } from 'react'
import { shortcutLabels } from './shortcutLabels.ts'

/** The keys of a shortcut such as "mod+shift+h", drawn as keys. */
export function ShortcutKeyList({ shortcutKeys }: { shortcutKeys: string }) {
  const labels = shortcutLabels(shortcutKeys)
  if (!labels.length) return null
  return (
    <div className="richkit-shortcut">
      {labels.map((label, index) => (
        <Fragment key={label}>
          {index > 0 && <kbd>+</kbd>}
          <kbd>{label}</kbd>
        </Fragment>
      ))}
    </div>
  )
}
