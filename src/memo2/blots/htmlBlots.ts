import { cleanHtml } from '../../common/cleanHtml.ts'
import { MemoEmbed } from './memoEmbed.ts'

type HtmlValue = { innerHTML?: string }

/** A whole memo of the older HTML form. What is shown is clean; what is kept is the HTML as it came. */
export class OldMemoBlot extends MemoEmbed {
  static override blotName = 'memo-blot'
  static override tagName = 'DIV'
  static override className = 'memo-blot-blot'

  static override create(value: HtmlValue): HTMLElement {
    const node = super.create(value)
    node.innerHTML = cleanHtml(String(value?.innerHTML ?? ''), 'memo')
    return node
  }
}

/** Stands in a comparison of versions for a media piece that is gone. */
export class VersionDeletedBlot extends OldMemoBlot {
  static override blotName = 'version-del-blot'
  static override tagName = 'SPAN'
  static override className = 'version-deleted'
}

/** Content that the page can't show. It is kept as it is. */
export class UnsupportedBlot extends MemoEmbed {
  static override blotName = 'unsupported-blot'
  static override tagName = 'SPAN'
  static override className = 'unsupported-blot'

  static override create(value: unknown): HTMLElement {
    const node = super.create(value)
    this.remember(node, value)
    node.textContent = '[Unsupported Component]'
    return node
  }
}

const DIVIDER = 'ql-divider-container'

/** A horizontal line. */
export class DividerBlot extends MemoEmbed {
  static override blotName = 'divider-blot'
  static override tagName = 'DIV'
  static override className = DIVIDER

  static override create(value: unknown): HTMLElement {
    const given = (value as { class?: unknown } | null)?.class
    const words = typeof given === 'string' ? given.split(/\s+/).filter(Boolean) : []
    const classes = [DIVIDER, ...words.filter(word => word !== DIVIDER)]
    const node = super.create({ class: classes.join(' ') })
    node.classList.add(...classes)
    const line = document.createElement('div')
    line.className = 'ql-divider-line'
    line.setAttribute('role', 'separator')
    node.append(line)
    return node
  }

  static override read(node: HTMLElement): unknown {
    return { class: node.className || DIVIDER }
  }
}
