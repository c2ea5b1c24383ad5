/**
 * Gives this page a clipboard of its own. All pages of a browser share one, and tests that run side by side would paste what others
 * have just cut.
 */
export function takeOwnClipboard() {
  let held = new DataTransfer()
  const hold = ({ clipboardData }: ClipboardEvent) => {
    held = new DataTransfer()
    for (const type of clipboardData!.types) held.setData(type, clipboardData!.getData(type))
  }
  addEventListener('copy', hold)
  addEventListener('cut', hold)
  navigator.clipboard.write = async ([item]) => {
    const written = new DataTransfer()
    for (const type of item.types) written.setData(type, await (await item.getType(type)).text())
    held = written
  }
  const paste = (event: ClipboardEvent) => {
    if (!event.isTrusted) return
    event.preventDefault()
    event.stopImmediatePropagation()
    const init = { clipboardData: held, bubbles: true, cancelable: true, composed: true }
    event.target!.dispatchEvent(new ClipboardEvent('paste', init))
  }
  addEventListener('paste', paste, { capture: true })
}
