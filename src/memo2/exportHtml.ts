import { unwrapSearchMarks } from './formatting/search.ts'
import type { MemoPage } from './memoPage.ts'

/** What is shown as HTML: as it stands on the page, or as a whole document from which the app makes a PDF file. */
export function getContentText({ shownRoot, container, title }: MemoPage, type: unknown): string {
  if (type !== 'pdf') return withoutMarks(shownRoot).innerHTML
  return printableHtml(container.contains(shownRoot) ? container : shownRoot, title)
}

function printableHtml(memo: HTMLElement, title: string): string {
  const page = document.implementation.createHTMLDocument()
  page.documentElement.lang = 'zh-CN'
  const style = page.createElement('link')
  style.rel = 'stylesheet'
  style.href = `${resourceServer()}/vesk-memo-editor/memo-style.css`
  page.head.replaceChildren(style)
  page.body.style.cssText = 'background: white; padding: 0'
  if (title) {
    const heading = page.createElement('div')
    heading.id = 'trelmTitle'
    heading.style.cssText =
      'font-weight: 500; font-size: 30px; color: black; text-align: center; margin-bottom: 20px'
    heading.textContent = title
    page.body.append(heading)
  }
  page.body.append(withoutMarks(memo))
  return `<!DOCTYPE html>${page.documentElement.outerHTML}`
}

/** The page's setting "resource-server" names the server with the files that exported memos refer to. */
function resourceServer(): string {
  return document.querySelector<HTMLMetaElement>('meta[name="resource-server"]')?.content ?? ''
}

/** A copy without what only the page itself shows. */
function withoutMarks(element: HTMLElement): HTMLElement {
  const copy = element.cloneNode(true) as HTMLElement
  unwrapSearchMarks(copy)
  for (const frame of copy.querySelectorAll('.vorra-image-resize-box-mobile')) frame.remove()
  return copy
}
