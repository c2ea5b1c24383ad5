/** Gives a parent these children. The one with the focus isn't moved: what is typed or pressed there would be lost. */
export function arrange(parent: HTMLElement, children: readonly HTMLElement[]) {
  const present = [...parent.children]
  if (present.length === children.length && present.every((child, at) => child === children[at])) return
  const at = children.findIndex(child => child.contains(document.activeElement))
  if (at < 0) return parent.replaceChildren(...children)
  for (const child of present) if (child !== children[at]) child.remove()
  parent.prepend(...children.slice(0, at))
  parent.append(...children.slice(at + 1))
}
