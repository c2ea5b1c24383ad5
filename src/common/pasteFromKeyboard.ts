let isPasting = false

/** Inserts the lines that a phone's keyboard writes from its own clipboard. Chromium would leave the caret before their end. */
export function pasteFromKeyboard(event: InputEvent) {
  const { inputType, data } = event
  // Safari tells of what the page inserts here, too.
  if (isPasting || inputType !== 'insertText' || !data?.includes('\n')) return
  event.preventDefault()
  isPasting = true
  document.execCommand('insertText', false, data)
  isPasting = false
}
