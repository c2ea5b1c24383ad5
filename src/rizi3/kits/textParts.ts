import { type Extensions, Mark, type Node } from '@tiptap/core'
import { TaskList } from '@tiptap/extension-list'
import { TextAlign } from '@tiptap/extension-text-align'
import { Color } from '@tiptap/extension-text-style'
import { StarterKit, type StarterKitOptions } from '@tiptap/starter-kit'
import { ColoredHighlight, ColoredText } from '../editing/colors/chosenColors.ts'
import { Indent } from '../editing/commands/indent.ts'
import { CleanPaste } from '../editing/content/cleanOutsideHtml.ts'
import { CorrectAttributes } from '../editing/content/correctAttributes.ts'
import { ExtraInputRules, withSignsBehindBreaks } from '../editing/keyboard/inputRules.ts'
import { RedoKey } from '../editing/keyboard/redoKey.ts'
import { MemoTaskItem } from './taskItem.ts'

const TextKit = StarterKit.extend({
  addExtensions() {
    return this.parent!().map(part => {
      if (part instanceof Mark) return withSignsBehindBreaks(part)
      return part.name === 'orderedList' ? withoutPasteReader(part as Node) : part
    })
  },
})

/** Tiptap's reader of pasted lists takes "A. Smith" for one, and splits code. Lists are read with all other Markdown. */
const withoutPasteReader = (list: Node) => list.extend({ addProseMirrorPlugins: () => [] })

/** What every editor of this page can hold: lines, headings, quotes, dividers, lists and tasks. */
export function textBlocks(options: Partial<StarterKitOptions> = {}): Extensions {
  return [
    CleanPaste,
    CorrectAttributes,
    RedoKey,
    TextKit.configure({
      link: false,
      trailingNode: false,
      codeBlock: { enableTabIndentation: true, tabSize: 2, defaultLanguage: 'plaintext' },
      dropcursor: { width: 2, color: false, class: 'memo-drop-cursor' },
      ...options,
    }),
    TaskList,
    MemoTaskItem,
  ]
}

/** How lines and words may look in memos and meeting notes, and what typing makes of them. */
export const TEXT_LOOKS: Extensions = [
  ColoredText,
  Color,
  withSignsBehindBreaks(ColoredHighlight),
  TextAlign.configure({ types: ['paragraph', 'heading'] }),
  Indent,
  ExtraInputRules,
]
