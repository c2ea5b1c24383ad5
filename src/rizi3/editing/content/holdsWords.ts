/** Whether pasted HTML has words in it. Office programs add a picture of those to the clipboard, which nobody means to paste. */
export function holdsWords({ clipboardData }: ClipboardEvent): boolean {
  const html = clipboardData?.getData('text/html') ?? ''
  return new DOMParser().parseFromString(html, 'text/html').body.textContent.trim() !== ''
}
