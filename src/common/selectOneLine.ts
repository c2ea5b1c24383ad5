/**
 * Lets a triple click select one line and no more. Browsers add the start of the next one: the words that somebody writes
 * over the line would join that, and before a fixed piece nothing could be cut.
 */
export function selectOneLine({ detail }: MouseEvent) {
  const selection = getSelection()!
  // Who drags on selects several lines.
  if (detail < 3 || !/^.+\n+$/.test(String(selection))) return
  selection.collapseToStart()
  selection.modify('extend', 'forward', 'paragraphboundary')
}
