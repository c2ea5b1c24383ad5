/** Inserts the lines that a phone's keyboard writes from its own clipboard. Chromium would leave the caret before their end. */
export function pasteFromKeyboard(event: InputEvent) {
  const { inputType, data } = event
  if (inputType !== 'insertText' || !data?.includes('\n')) return
  event.preventDefault()
  document.execCommand('insertText', false, data)
}
