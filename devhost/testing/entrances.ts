import type { RichEditor } from '../../src/rich_note/richEditor.ts'

type Entrances = Record<string, (text: string) => unknown>

const gifts: Entrances = {
  'pasted HTML': text => give('paste', 'text/html', text),
  'pasted text': text => give('paste', 'text/plain', text),
  'dropped HTML': text => give('drop', 'text/html', text),
}

const page = window as unknown as { RE: RichEditor } & Record<string, (...values: unknown[]) => unknown>

/** Every way in which somebody's content gets into the mail page. */
const email: Entrances = {
  'a mail to read': text => command(2000, { content: text }),
  'the header of a mail': text => command(2000, { content: 'a', replyHeader: text }),
  'a mail to edit': text => command(2000, { content: text, mode: 'edit' }),
  'a reply to go on with': text =>
    command(2003, { replyContent: text, content: text, replyHeader: text, needFocusCursor: true }),
  'a ready reply': text => command(2003, { replyContent: text, content: text, replyHeader: text }),
  'a composed reply': text => {
    for (const type of ['html', 'text']) {
      command(2004, { replyContent: text, content: text, replyHeader: text, type })
    }
  },
  ...gifts,
}

/** Every way in which somebody's content gets into the note page. */
const rich_note: Entrances = {
  'a note': text => {
    page.RE.setHtml(text)
    page.handleRichTextInit({ language: text, systemNowTime: text })
    page.handleSearch('a')
    page.RE.setHtml(page.RE.getHtml())
  },
  'inserted HTML': text => page.RE.insertHTML(text),
  'encoded HTML': text => page.RE.appendHtml(text),
  'an inserted picture': text => page.RE.insertImage(text, text, text, text),
  'a search': text => page.handleSearch(text),
  'a placeholder': text => page.RE.setPlaceholder(text),
  'a broken video': text => page.setVideoError(text),
  ...gifts,
}

/** Every way in which the app hands content to the PDF page. */
const pdf_viewer: Entrances = {
  'an address': text => window.loadPdfFromUrl(text),
  texts: text => window.loadPdfFromUrl('/files/missing/a.pdf', { loading: text, failed: text }),
}

/** Every way in which somebody's content gets into the page of old memos. */
const memo2: Entrances = {
  'an old memo': text => command(3010, { data: { version: 1, title: text, body: text } }),
  'an old memo to edit': text => command(3010, { data: { version: 1, body: text, NoteCType: 'edit' } }),
  'an old memo as it is': text => command(3010, { data: { version: 1, body: text, NoteCType: 'bodyHtml' } }),
  'HTML at the end of a memo': text => command(3010, { data: { version: 2, appendHtmlStr: text } }),
  ...gifts,
}

/** The ways in which somebody's HTML gets into a memo that is only displayed. */
const display: Entrances = {
  'displayed HTML': text => command('editor.content.set.request', { format: 'html', content: text }),
}

/** The ways in which it gets into a memo that is written in. */
const index: Entrances = gifts

const all = { email, rich_note, pdf_viewer, memo2, display, index }

export interface EntrancePage {
  /** Sends each text through one of the page's entrances, and taps whatever it shows that answers taps. */
  enter(name: string, texts: readonly string[]): void
  entranceNames: string[]
}

// A test loads this file into the page that it tests.
const name = location.search.slice(1) || location.pathname.slice(1, -'.html'.length)
const entrances = all[name as keyof typeof all]
Object.assign(window, {
  entranceNames: Object.keys(entrances),
  enter(name, texts) {
    for (const text of texts) {
      if (entrances === email) command(2010, {})
      if (entrances === rich_note) page.RE.setHtml('')
      if (entrances === memo2) command(3010, { data: { version: 2 } })
      if (entrances === index) window.editor?.commands.clearContent()
      void entrances[name](text)
      for (const element of document.body.querySelectorAll<HTMLElement>('*')) {
        const handlers = element.getAttributeNames().filter(each => each.startsWith('on'))
        const isPictureHook = element.getAttribute('onerror') === 'errorImg(this)'
        if (handlers.length > Number(isPictureHook)) page.harm(`kept ${handlers} of ${text}`)
        const { protocol } = element as HTMLAnchorElement
        if (protocol && /script|data/.test(protocol)) page.harm(`kept the link of ${text}`)
        // Links of mails open a window each.
        const leadsByApp = entrances === rich_note || entrances === memo2
        const tapped = leadsByApp ? 'a, area, button, input, summary' : 'button, input, summary'
        if (element.matches(tapped)) element.click()
      }
    }
  },
} satisfies EntrancePage)

function command(cmdId: number | string, params: Record<string, unknown>) {
  window.vesk.onMessage({ id: 'a', type: 0, cmdId, params })
}

function give(way: 'paste' | 'drop', type: string, text: string) {
  const root = document.querySelector<HTMLElement>('[contenteditable=true]')!
  const data = new DataTransfer()
  data.setData(type, text)
  root.focus()
  const { x, y, width } = root.getBoundingClientRect()
  const settings = { bubbles: true, cancelable: true, clientX: x + width / 2, clientY: y + 4 }
  root.dispatchEvent(
    way === 'paste'
      ? new ClipboardEvent('paste', { ...settings, clipboardData: data })
      : new DragEvent('drop', { ...settings, dataTransfer: data }),
  )
}
