/** How high an element must be to show its content. What floats over it, such as a toolbar, doesn't count. */
export function measureContentHeight(element: HTMLElement): number {
  const lowest = Math.max(
    0,
    ...[...element.children].map(child => {
      const { position, marginBottom } = getComputedStyle(child)
      if (!(child instanceof HTMLElement) || position === 'absolute' || position === 'fixed') return 0
      return child.offsetTop + child.offsetHeight + (Number.parseFloat(marginBottom) || 0)
    }),
  )
  if (!lowest) return element.scrollHeight
  return lowest + (Number.parseFloat(getComputedStyle(element).paddingBottom) || 0)
}
