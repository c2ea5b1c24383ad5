import type { Node } from '@tiptap/pm/model'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { part } from '../../ui/part.ts'
import { decorateByBlock } from '../view/decorateByBlock.ts'
import { createFoldControl } from './foldControl.ts'
import { type HiddenRanges, hiddenIndices } from './foldState.ts'
import { outlineIdOf } from './headingOutline.ts'

/** Hides the blocks of folded sections and gives each heading that can be folded its control. */
export function showFolds(doc: Node, hidden: HiddenRanges, foldable: ReadonlySet<string>): DecorationSet {
  if (!foldable.size) return DecorationSet.empty
  const indices = hiddenIndices(hidden)
  const onBlocks: Decoration[] = []
  doc.forEach((block, from, index) => {
    const to = from + block.nodeSize
    if (indices.has(index)) onBlocks.push(hide(from, to))
    // Otherwise the control in it would be part of its name.
    else if (block.type.name === 'heading' && outlineIdOf(block, from, foldable))
      onBlocks.push(Decoration.node(from, to, { 'aria-label': block.textContent }))
  })
  return decorateByBlock(onBlocks, (block, position) => {
    const id = block.type.name === 'heading' && outlineIdOf(block, position, foldable)
    return id ? controlFor(block, hidden.has(id)) : DecorationSet.empty
  })
}

const HIDING = [{ class: 'richkit-folded' }, { foldHidden: true }] as const

function hide(from: number, to: number): Decoration {
  return Decoration.node(from, to, ...HIDING)
}

const controls = { open: new WeakMap<Node, DecorationSet>(), folded: new WeakMap<Node, DecorationSet>() }

function controlFor(heading: Node, isFolded: boolean): DecorationSet {
  const key = isFolded ? 'folded' : 'open'
  let control = controls[key].get(heading)
  if (!control) {
    const end = heading.content.size
    const widget = Decoration.widget(
      end,
      (view, place) => createFoldControl(view, place, isFolded),
      // `raw`: the view would make it uneditable.
      {
        key,
        // Behind other people's carets, which belong to the text.
        side: 20,
        raw: true,
        marks: [],
        ignoreSelection: true,
        stopEvent: isForControl,
        foldWidget: true,
      },
    )
    const widgets = [widget]
    if (!heading.lastChild?.isText)
      widgets.push(Decoration.widget(end, createSeparator, { side: 19, raw: true, marks: [] }))
    control = DecorationSet.create(heading, widgets)
    controls[key].set(heading, control)
  }
  return control
}

/** As ProseMirror has it at the end of a line: behind a mention or formula, browsers would write into the control. */
const createSeparator = () => part('img', 'ProseMirror-separator', [], { alt: '' })

/** What is dropped on the control is for the memo. The browser by itself would tear the dragged blocks apart. */
function isForControl({ type }: Event): boolean {
  return !/^(drag|drop)/.test(type)
}
