import Quill from 'quill/core.js'
import { AlignClass } from 'quill/formats/align.js'
import Blockquote from 'quill/formats/blockquote.js'
import Bold from 'quill/formats/bold.js'
import Header from 'quill/formats/header.js'
import Indent from 'quill/formats/indent.js'
import Italic from 'quill/formats/italic.js'
import Strike from 'quill/formats/strike.js'
import Underline from 'quill/formats/underline.js'
import { selectOneLine } from '../../common/selectOneLine.ts'
import { EmbeddedNoteBlot } from '../blots/embeddedNote.ts'
import { DividerBlot, OldMemoBlot, UnsupportedBlot, VersionDeletedBlot } from '../blots/htmlBlots.ts'
import { MemoAudio, MemoFile, MemoPicture, MemoVideo } from '../blots/mediaBlots.ts'
import { SearchMark } from '../formatting/search.ts'
import { linkAddressesOnBlur } from '../links/autoLink.ts'
import { TABLE_BLOTS } from '../table/tableBlots.ts'
import {
  beginSelectionInCells,
  keepCaretInCells,
  selectTablesFromOutside,
  setupTableSelection,
  walkCellsByTab,
} from '../table/tableTools.ts'
import { CleanClipboard } from './cleanClipboard.ts'
import { GroundColour, TextColour } from './colours.ts'
import { setupDividerInteraction } from './divider.ts'
import {
  crossEmbed,
  deleteAtEmbedEdges,
  endSelectionBesideEmbeds,
  keepCaretBehindEmbeds,
  keepOldMemo,
  MODIFIERS,
  standBehindSelectedWords,
} from './embedEdges.ts'
import { ForeignLine } from './foreignLine.ts'
import { FormatCursor } from './formatCursor.ts'
import { joinNextLine } from './joinNextLine.ts'
import { MemoEditor } from './memoEditor.ts'
import { MemoLink } from './memoLink.ts'
import { hearScreenKeyboard } from './screenKeyboard.ts'
import { splitTickedTask } from './splitTickedTask.ts'
import { TodoListItem } from './todoListItem.ts'
import { writeOverSelection } from './writeOverSelection.ts'

const TEXT_FORMATS = [Bold, Italic, Underline, Strike, TextColour, GroundColour, MemoLink, SearchMark]
const LINE_FORMATS = [Header, Blockquote, TodoListItem, AlignClass, Indent, ForeignLine]
const EMBEDS = [
  MemoPicture,
  MemoVideo,
  MemoAudio,
  MemoFile,
  OldMemoBlot,
  EmbeddedNoteBlot,
  UnsupportedBlot,
  DividerBlot,
  VersionDeletedBlot,
]

for (const definition of [FormatCursor, ...TEXT_FORMATS, ...LINE_FORMATS, ...EMBEDS, ...TABLE_BLOTS])
  Quill.register(definition, true)
Quill.register('modules/clipboard', CleanClipboard, true)

/** Makes the memo's editor in the element. */
export function createEditor(container: HTMLElement): MemoEditor {
  const editor = new MemoEditor(container, {
    modules: {
      history: { userOnly: true },
      uploader: false,
      keyboard: {
        bindings: {
          // Cells hold no lists: there "1." or "-" and a space stay what they are.
          'list autofill': { format: { 'table-cell-line': false } },
          'embed left': { handler: crossEmbed },
          'embed left shift': { handler: crossEmbed },
          'embed right': { handler: crossEmbed },
          'embed right shift': { handler: crossEmbed },
          'checklist enter': { handler: splitTickedTask },
          'old memo': { key: ['Backspace', 'Delete'], ...MODIFIERS, collapsed: true, handler: keepOldMemo },
          'join next line': { key: 'Delete', collapsed: true, handler: joinNextLine },
        },
      },
    },
  })
  editor.root.addEventListener('click', selectOneLine)
  hearScreenKeyboard(editor)
  writeOverSelection(editor)
  deleteAtEmbedEdges(editor)
  keepCaretBehindEmbeds(editor)
  endSelectionBesideEmbeds(editor)
  standBehindSelectedWords(editor)
  setupDividerInteraction(editor)
  setupTableSelection(editor)
  keepCaretInCells(editor)
  beginSelectionInCells(editor)
  selectTablesFromOutside(editor)
  walkCellsByTab(editor)
  linkAddressesOnBlur(editor)
  return editor
}
