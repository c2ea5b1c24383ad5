import { type ComponentProps, useId } from 'react'

/** Entries that belong together, under a heading when `label` is given. */
export function MenuGroup({ label, children, ...props }: ComponentProps<'div'> & { label?: string }) {
  const id = useId()
  return (
    // biome-ignore lint/a11y/useSemanticElements: a menu has no fieldsets
    <div role="group" aria-labelledby={label && id} {...props}>
      {label && (
        <div id={id} className="richkit-menu-label">
          {label}
        </div>
      )}
      {children}
    </div>
  )
}
