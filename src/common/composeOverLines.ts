/**
 * Deletes a selection across lines or files before an input method writes in its place. Chromium would delete the text above,
 * or misplace the word.
 */
export function composeOverLines({ inputType }: InputEvent) {
  const selection = getSelection()!
  const { anchorNode, focusNode } = selection
  const isInText = anchorNode === focusNode && anchorNode instanceof Text
  // Where only a part of a file is selected, there is no text to delete, and the command would take the letter above.
  if (inputType === 'insertCompositionText' && String(selection) && !isInText) document.execCommand('delete')
}
