/**
 * Deletes a selection across lines or files before an input method writes in its place. Chromium would delete the text above,
 * or misplace the word.
 */
export function composeOverLines({ inputType }: InputEvent) {
  const { isCollapsed, anchorNode, focusNode } = getSelection()!
  const isInText = anchorNode === focusNode && anchorNode instanceof Text
  if (inputType === 'insertCompositionText' && !isCollapsed && !isInText) document.execCommand('delete')
}
