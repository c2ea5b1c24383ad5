/**
 * Deletes a selection across lines or files before an input method writes in its place. Chromium would delete the text above,
 * or misplace the word.
 */
export function composeOverLines({ inputType }: InputEvent) {
  const { anchorNode, focusNode } = getSelection()!
  if (inputType === 'insertCompositionText' && anchorNode !== focusNode) document.execCommand('delete')
}
