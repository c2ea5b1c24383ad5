import type { Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { decorateByBlock } from '../../editing/view/decorateByBlock.ts'
import { retryImport } from '../../shell/retryImport.ts'

type Highlighter = typeof import('./highlighter.ts')['highlighter']
type Tree = ReturnType<Highlighter['highlight']>['children']

let highlighter: Highlighter | undefined
let loading: Promise<unknown> | undefined
/** A code block was drawn that has colours. */
let isWanted = false

/** Colours code blocks. Only a block that changed is read again, and a language without a grammar stays plain. */
export function highlightCode(): Plugin {
  let coloured = new WeakMap<Node, DecorationSet>()
  let colours = colour()

  /** A new set has the view ask for every block again. */
  function colour() {
    return decorateByBlock([], inside)
  }

  function inside(block: Node): DecorationSet {
    if (block.type.name !== 'codeBlock' && (block.isTextblock || block.isLeaf)) return DecorationSet.empty
    let set = coloured.get(block)
    if (!set) {
      set = block.type.name === 'codeBlock' ? colourCode(block) : decorateByBlock([], inside)
      coloured.set(block, set)
    }
    return set
  }

  return new Plugin({
    props: { decorations: () => colours },
    view(view) {
      let isEnded = false
      let isAsked = false
      const load = () => {
        // Drawing a code block asks for it. Looking for one would go through the whole memo with each key.
        if (highlighter || !isWanted || isAsked) return
        isAsked = true
        loading ??= retryImport(() => import('./highlighter.ts')).then(loaded => {
          highlighter = loaded.highlighter
        })
        void loading.then(() => {
          if (isEnded) return
          coloured = new WeakMap()
          colours = colour()
          view.updateState(view.state)
        })
      }
      load()
      return {
        update: load,
        destroy() {
          isEnded = true
        },
      }
    },
  })
}

function colourCode(block: Node): DecorationSet {
  const { language } = block.attrs
  if (language !== 'plaintext') isWanted = true
  if (!highlighter || language === 'plaintext' || !highlighter.registered(language ?? ''))
    return DecorationSet.empty
  const marks: Decoration[] = []
  mark(highlighter.highlight(language, block.textContent).children, 0, [], marks)
  return DecorationSet.create(block, marks)
}

/** Adds the classes of each piece of text, and answers where the text ends. */
function mark(tree: Tree, start: number, classes: readonly string[], marks: Decoration[]): number {
  let at = start
  for (const node of tree) {
    if (node.type === 'text') {
      const end = at + node.value.length
      if (classes.length) marks.push(Decoration.inline(at, end, { class: classes.join(' ') }))
      at = end
    } else if (node.type === 'element') {
      const own = (node.properties.className ?? []) as string[]
      at = mark(node.children as Tree, at, [...classes, ...own], marks)
    }
  }
  return at
}
