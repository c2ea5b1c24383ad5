import { type Extensions, Mark, type Node } from '@tiptap/core'
import { TaskList } from '@tiptap/extension-list'
import { TextAlign } from '@tiptap/extension-text-align'
import { Color } from '@tiptap/extension-text-style'
import { StarterKit, type StarterKitOptions } from '@tiptap/starter-kit'
import { ColoredHighlight, ColoredText } from '../editing/colors/chosenColors.ts'
import { Indent } from '../editing/commands/indent.ts'
import { CleanPaste } from '../editing/content/cleanOutsideHtml.ts'
import { CopiedWords } from '../editing/content/copiedWords.ts'
import { CorrectAttributes } from '../editing/content/correctAttributes.ts'
import { fencedCode } from '../editing/content/fencedCode.ts'
import { ExtraInputRules, withSignsBehindBreaks } from '../editing/keyboard/inputRules.ts'
import { RedoKey } from '../editing/keyboard/redoKey.ts'
import { CaretBehindInsertion } from '../editing/selection/caretBehindInsertion.ts'
import { RewrittenCaret } from '../editing/selection/rewrittenCaret.ts'
import { SelectedLines } from '../editing/selection/selectedLines.ts'
import { MemoTaskItem } from './taskItem.ts'

const TextKit = StarterKit.extend({
  addExtensions() {
    return this.parent!().map(part => {
      if (part instanceof Mark) return withSignsBehindBreaks(part)
      if (part.name === 'heading') return withRightLevel(part as Node)
      if (part.name === 'codeBlock') return withLongFence(part as Node)
      return part.name === 'orderedList' ? withOwnType(part as Node) : part
    })
  },
})

/** Any other level is drawn as the first, but would be told to the host as it is, and give Markdown as many signs. */
const withRightLevel = (heading: Node) =>
  heading.extend({
    addAttributes() {
      return { level: { default: 1, rendered: false, validate: checkLevel } }
    },
  })

function checkLevel(level: unknown) {
  if (![1, 2, 3, 4, 5, 6].includes(level as number)) throw new RangeError(`No level of a heading: ${level}`)
}

const withLongFence = (codeBlock: Node) =>
  codeBlock.extend({
    renderMarkdown: ({ attrs, content = [] }) =>
      fencedCode(content.map(({ text }) => text ?? '').join(''), attrs?.language ?? ''),
  })

const withOwnType = (list: Node) =>
  list.extend({
    // Tiptap's reader of pasted lists takes "A. Smith" for one, and splits code. Lists are read with all other Markdown.
    addProseMirrorPlugins: () => [],
    // Tiptap leaves out the type "1". Inside of another list, that one would count with letters.
    renderHTML: ({ HTMLAttributes: { start, ...attributes } }) => [
      'ol',
      start === 1 ? attributes : { ...attributes, start },
      0,
    ],
  })

/** What every editor of this page can hold: lines, headings, quotes, dividers, lists and tasks. */
export function textBlocks(options: Partial<StarterKitOptions> = {}): Extensions {
  return [
    CleanPaste,
    CopiedWords,
    CorrectAttributes,
    RedoKey,
    CaretBehindInsertion,
    RewrittenCaret,
    SelectedLines,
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
