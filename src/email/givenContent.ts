import { cleanBody, cleanHtml } from '../common/cleanHtml.ts'
import { withoutLastLine } from '../common/lineBehind.ts'
import { renewRoot } from '../common/renewRoot.ts'
import { quoteIn } from './reply.ts'

/** Shows mail HTML cleaned, and gives it back as it came, except for what somebody edited. */
export class GivenContent {
  /** Holds the mail that is shown. Each has a new one. */
  root: HTMLElement = document.createElement('div')
  /** The HTML as it came, or as the last edits left it. */
  given = ''
  /** What the root held right after the HTML was shown. */
  private shown = ''
  /** The answered mail in the HTML as it came, if there is one. */
  private quote = ''

  /** Shows the HTML; returns the cleaned `body`, now empty, for the look that the mail gives itself. */
  show(html: string): HTMLElement {
    const body = cleanBody(html, 'mail')
    renewRoot(this.root, fresh => {
      this.root = fresh
      fresh.append(...body.childNodes)
    })
    this.given = html
    this.quote = quoteIn(html)
    this.shown = this.read()
    return body
  }

  /** Takes in what was edited since; the root must hold nothing but the mail. */
  takeEdits() {
    const now = this.read()
    if (now !== this.shown) this.given = this.withQuoteAsItCame(now)
    this.shown = now
  }

  private read(): string {
    return withoutLastLine(this.root.innerHTML, this.root)
  }

  private withQuoteAsItCame(now: string): string {
    const cleaned = cleanHtml(this.quote, 'mail')
    return cleaned ? now.replace(cleaned, () => this.quote) : now
  }
}
