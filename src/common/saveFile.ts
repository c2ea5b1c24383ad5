/** Offers a file as a download. `mark` is a hash behind its address, by which a desktop app knows the file. */
export function saveFile(file: Blob, name: string, mark = ''): void {
  const url = URL.createObjectURL(file)
  const link = Object.assign(document.createElement('a'), { href: url + mark, download: name })
  document.body.append(link)
  link.click()
  link.remove()
  // Some browsers begin to read only after the click.
  setTimeout(() => URL.revokeObjectURL(url), 60_000)
}
