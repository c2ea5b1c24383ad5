import { Editor } from '@tiptap/core'
import type { Node, Schema } from '@tiptap/pm/model'
import { tableNodeTypes } from '@tiptap/pm/tables'
import { StarterKit } from '@tiptap/starter-kit'
import { BlockIds } from '../editing/blockIds.ts'
import { registerFeatures } from '../editing/features.ts'
import { TableExtensionKit } from '../tables/tableExtensionKit.ts'

/**
 * For tests: an editor without a page that holds one table, drawn with a letter for each cell: in 'Ab/ab', `a` spans two
 * rows, and a capital makes it a header cell. A dot is an empty cell.
 */
export function openTable(drawing: string): Editor {
  // Tables run without the other features, most of which need a browser.
  registerFeatures([])
  const editor = new Editor({
    element: null,
    // It looks for a browser.
    enableCoreExtensions: { keymap: false },
    content: { type: 'doc', content: [{ type: 'paragraph' }] },
    extensions: [
      StarterKit.configure({ trailingNode: false, undoRedo: false }),
      TableExtensionKit,
      BlockIds.configure({ types: ['paragraph', 'table', 'tableRow', 'tableCell', 'tableHeader'] }),
    ],
  })
  // Without a view, Tiptap leaves the plugins out.
  editor.view.updateState(editor.state.reconfigure({ plugins: editor.extensionManager.plugins }))
  const { doc, tr } = editor.state
  editor.view.dispatch(tr.replaceWith(0, doc.content.size, drawnTable(editor.schema, drawing)))
  return editor
}

function drawnTable(schema: Schema, drawing: string): Node {
  const types = tableNodeTypes(schema)
  const rows = drawing.split('/')
  const letters = rows.map(row => [...row])
  const drawn = new Set<string>()
  return types.table.create(
    null,
    letters.map((row, top) =>
      types.row.create(
        null,
        row.flatMap((letter, left) => {
          if (letter !== '.' && drawn.has(letter.toLowerCase())) return []
          drawn.add(letter.toLowerCase())
          const isSame = (other?: string) => letter !== '.' && other?.toLowerCase() === letter.toLowerCase()
          let [colspan, rowspan] = [1, 1]
          while (isSame(row[left + colspan])) colspan++
          while (isSame(letters[top + rowspan]?.[left])) rowspan++
          const type = letter === letter.toLowerCase() ? types.cell : types.header_cell
          const text = letter === '.' ? [] : [schema.text(letter.toLowerCase())]
          return [type.create({ colspan, rowspan }, schema.nodes.paragraph.create(null, text))]
        }),
      ),
    ),
  )
}
