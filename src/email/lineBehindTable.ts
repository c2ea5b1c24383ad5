/**
 * Gives a caret behind a table that ends the mail a line of its own. Without one, Chromium loses the caret there, and the
 * letters of a screen keyboard stand in the wrong order.
 */
export function offerLineBehindTable({ focusNode, focusOffset, isCollapsed }: Selection) {
  if (!isCollapsed || !(focusNode instanceof Element) || focusOffset < focusNode.childNodes.length) return
  if (focusNode.lastChild instanceof HTMLTableElement) focusNode.append(document.createElement('br'))
}
