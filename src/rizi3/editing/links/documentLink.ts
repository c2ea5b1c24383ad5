import { PasteRule, type PasteRuleMatch, type Range } from '@tiptap/core'
import { Link, type LinkOptions } from '@tiptap/extension-link'
import type { Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { useEditorStore } from '../../shell/editorStore.ts'
import { markdownLink } from '../content/markdownLink.ts'
import type { EditorContext } from '../editorContext.ts'
import { focusBehindSelection } from '../focus/focusBehindSelection.ts'
import { comesFromSharedDocument, hasManySteps, rangesOnce, repairDocument } from '../yjs/repairDocument.ts'
import { composeInLinks } from './composeInLinks.ts'
import { linkAmidWords } from './linkAmidWords.ts'
import { createLinkClickPlugin } from './linkClick.ts'
import { linkTypeOf } from './linkType.ts'
import { fullAddressTarget, linkTarget } from './openLink.ts'
import { pasteAddress } from './pasteAddress.ts'
import { tidyLinks } from './tidyLinks.ts'
import { writeBesideLinks } from './writeBesideLinks.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    newLink: {
      /** Opens the form for a link at the selection. */
      setNewLink: () => ReturnType
    }
  }
}

/** Links in memos, notes and comments. Typed and pasted addresses become links, and `openLink` alone opens them. */
export const DocumentLink = Link.extend<LinkOptions & { context: EditorContext }>({
  addOptions() {
    return {
      ...this.parent!(),
      context: 'DOCUMENT' as const,
      defaultProtocol: 'https',
      isAllowedUri: (url: string) => linkTarget(url) !== null,
    }
  },

  // How a link opens is no business of whoever wrote it, so it isn't kept with the link.
  addAttributes: () => ({
    href: { default: null },
    linkType: {
      default: 'NORMAL',
      parseHTML: element => linkTypeOf(element.getAttribute('href')),
      renderHTML: () => ({}),
    },
  }),

  /** A bare "guide.md" in a text of others is a file. Only who types an address may leave out "https://". */
  addPasteRules() {
    return this.parent!().map(rule => {
      const { find, handler } = rule
      if (find instanceof RegExp) return rule
      const isFull = (found: PasteRuleMatch) => fullAddressTarget(found.text) !== null
      return new PasteRule({ find: (text, event) => find(text, event)?.filter(isFull), handler })
    })
  },

  renderMarkdown: (node, helpers) => markdownLink(helpers.renderChildren(node), node.attrs?.href),

  addCommands() {
    return {
      ...this.parent?.(),
      setNewLink: () => () => {
        useEditorStore.getState().setLinkManager({ linkCreateShow: true })
        return true
      },
    }
  },

  addProseMirrorPlugins() {
    const inherited = (this.parent?.() ?? []).filter(plugin => !plugin.props.handleClick)
    const plugins = [new Plugin({ appendTransaction: linkAmidWords }), ...inherited.map(readPastedFiles)]
    return [
      new Plugin({ props: { handlePaste: pasteAddress } }),
      ...plugins.map(plugin => (plugin.spec.appendTransaction ? linkOwnTextOnly(plugin) : plugin)),
      createLinkClickPlugin(this),
      writeBesideLinks(),
      composeInLinks(),
      repairDocument('tidyLinks', tidyLinks, { looksAtText: true }),
    ]
  },
})

/** Keeps Tiptap from linking the names of files in pasted text, and from linking the selection that a name replaces. */
function readPastedFiles({ spec, props }: Plugin): Plugin {
  const { appendTransaction } = spec
  return new Plugin({
    ...spec,
    // The paste rules link what is an address.
    appendTransaction:
      appendTransaction &&
      function (this: Plugin, transactions, before, state) {
        const isPasted = transactions.some(each => each.getMeta('paste'))
        return isPasted ? null : appendTransaction.call(this, transactions, before, state)
      },
    props: {
      ...props,
      handlePaste(view, event, slice) {
        const address = slice.content.textBetween(0, slice.content.size)
        const isLink =
          fullAddressTarget(address) !== null && props.handlePaste?.call(this, view, event, slice)
        // The next letter would replace the words that have just become the link.
        if (isLink) focusBehindSelection(view)
        return isLink
      },
    },
  })
}

/**
 * What somebody else wrote, or took the link from, is theirs to link. So is what undo brings back. Typing and pasting
 * take few steps.
 */
function linkOwnTextOnly({ spec }: Plugin): Plugin {
  return new Plugin({
    ...spec,
    appendTransaction(transactions, before, state) {
      if (transactions.some(comesFromSharedDocument) || hasManySteps(transactions)) return null
      const ranges = rangesOnce(before.doc, transactions)
      if (!ranges.some(({ newRange }) => mayEndAddress(state.doc, newRange))) return null
      return spec.appendTransaction?.call(this, transactions, before, state)
    },
  })
}

/** A blank ends an address or a link, and so does the end of a line whose last word has a dot or a colon. */
function mayEndAddress(doc: Node, { from, to }: Range): boolean {
  const $from = doc.resolve(from)
  const before = $from.parent.isTextblock ? doc.textBetween($from.start(), from, '', ' ') : ''
  const written = doc.textBetween(from, to, '\n', ' ')
  return /[.:]\S*\n|[^\S\n]/.test(before.match(/\S*$/)![0] + written)
}
