/** Makes an element for code without React, with its class, its attributes and what stands in it. Empty children are left out. */
export function part(
  tag: string,
  className: string,
  children: readonly (Node | string | false | null | undefined)[] = [],
  attributes: Readonly<Record<string, string>> = {},
): HTMLElement {
  const element = document.createElement(tag)
  if (className) element.className = className
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value)
  element.append(...(children.filter(child => child instanceof Node || Boolean(child)) as string[]))
  return element
}
