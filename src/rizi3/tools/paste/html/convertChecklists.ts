/** Makes task lists of the checklists that other programs write. */
export function convertChecklists(body: HTMLElement) {
  // Some programs write inner lists beside their item. ProseMirror's parser would put them behind the task's content.
  for (const list of body.querySelectorAll(':is(ul, ol) > :is(ul, ol)'))
    list.previousElementSibling?.append(list)
  for (const item of body.querySelectorAll<HTMLElement>('li')) {
    const isDone = takeTick(item)
    if (isDone === null) continue
    item.dataset.type = 'taskItem'
    item.dataset.checked = String(isDone)
    const text = body.ownerDocument.createElement('div')
    text.append(...item.childNodes)
    item.append(text)
    const list = item.closest('ul')
    if (list) list.dataset.type = 'taskList'
  }
  // Among tasks, items without a tick are tasks, too.
  for (const item of body.querySelectorAll<HTMLElement>('ul[data-type="taskList"] > li'))
    item.dataset.type = 'taskItem'
}

/** Takes the tick from an item of a list: whether it is done, or null where it has none. */
function takeTick(item: HTMLElement): boolean | null {
  // Online office programs draw it as a picture.
  if (item.getAttribute('role') === 'checkbox') {
    item.querySelector(':scope > img')?.remove()
    return item.getAttribute('aria-checked') === 'true'
  }
  // Code hosts, and what renders Markdown.
  const box = item.querySelector('input[type="checkbox"]')
  if (box?.closest('li') === item) {
    box.remove()
    return box.hasAttribute('checked')
  }
  const [, styled] = /--en-checked:\s*(true|false)/.exec(item.getAttribute('style') ?? '') ?? []
  if (styled) return styled === 'true'
  // Note apps write Markdown's brackets into the text.
  const text = item.ownerDocument.createTreeWalker(item, NodeFilter.SHOW_TEXT).nextNode() as Text | null
  const [written, tick] = /^\s*\[([ x])\]\s+/i.exec(text?.data ?? '') ?? []
  if (!written) return null
  text!.deleteData(0, written.length)
  return tick !== ' '
}
