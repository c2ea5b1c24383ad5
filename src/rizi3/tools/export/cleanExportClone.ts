/** What stands in the text only for whoever writes or reads it on a screen. */
const TOOLS = [
  '[data-export-exclude]',
  '.ProseMirror-widget',
  '.ProseMirror-separator',
  '[data-resize-handle]',
  '.node-imageUpload',
  '.image-status-placeholder',
].join()

/** Classes that show a state of the screen: folded or collapsed, selected, found, commented, pinned. */
const STATES = [
  'richkit-folded',
  'is-collapsed',
  'is-empty',
  'is-selected',
  'is-resizable',
  'ProseMirror-focused',
  'ProseMirror-hideselection',
  'ProseMirror-selectednode',
  'selectedCell',
  'selection',
  'richkit-search-result',
  'richkit-search-current',
  'memo-comment',
  'memo-comment-open',
  'memo-flash',
  'memo-flash-block',
  'has-header-row',
  'has-more-left',
  'has-more-right',
  'table-sticky-shifted',
  'table-line-selected',
  'table-line-deleting',
  'table-cell-dragging-source',
  'collaboration-carets__node-selection',
  'collaboration-carets__table-cell-selection',
  'collaboration-carets__table-line-selection',
]

/** Turns the clone of a memo's text into what stands on paper: all of the memo, and nothing else. */
export function cleanExportClone(clone: HTMLElement): void {
  for (const tool of clone.querySelectorAll(TOOLS)) tool.remove()
  for (const element of [clone, ...clone.querySelectorAll(STATES.map(state => `.${state}`).join())]) {
    element.classList.remove(...STATES)
  }
  for (const selected of clone.querySelectorAll<HTMLElement>('.collaboration-carets__selection')) {
    selected.removeAttribute('style')
  }
  for (const field of clone.querySelectorAll('textarea')) writeOut(field)
  // The state of a box is no attribute, and would be missing in HTML.
  for (const box of clone.querySelectorAll('input')) box.toggleAttribute('checked', box.checked)
  for (const image of clone.querySelectorAll('img')) {
    image.loading = 'eager'
    image.decoding = 'sync'
    // The property is the whole address: the HTML is opened elsewhere.
    if (image.hasAttribute('src')) image.setAttribute('src', image.src)
  }
  for (const picture of clone.querySelectorAll<HTMLElement>('.image-block')) picture.dataset.state = 'loaded'
  for (const element of [clone, ...clone.querySelectorAll('[contenteditable]')]) {
    element.removeAttribute('contenteditable')
  }
}

/** What is written in a field becomes text. An empty field leaves nothing. */
function writeOut(field: HTMLTextAreaElement) {
  const text = document.createElement('div')
  text.className = field.className
  text.textContent = field.value
  if (field.value.trim()) field.replaceWith(text)
  else (field.closest('.block-caption-frame') ?? field).remove()
}
