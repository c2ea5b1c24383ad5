import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import type { EditorView, NodeView } from '@tiptap/pm/view'
import { Check, ChevronDown, ChevronRight, Copy } from 'lucide-react'
import { copyTextToClipboard } from '../../editing/content/copyTextToClipboard.ts'
import { followEditable } from '../../editing/focus/followEditable.ts'
import { keepToBlock } from '../../editing/view/keepToBlock.ts'
import { i18n, translate } from '../../shell/i18n.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { part } from '../../ui/part.ts'
import { LANGUAGES } from './languages.ts'

const COPIED_FOR = 2000

/** Draws code with its language, a button that copies it and one that hides it. */
export function drawCode(
  editor: Editor,
  first: Node,
  view: EditorView,
  getPos: () => number | undefined,
): NodeView {
  let node = first
  /** A reader hides code without changing the memo. */
  let isCollapsed: boolean = node.attrs.collapsed

  // Without a <code> in it: browsers take inline elements away with their last letter, and write beside them.
  const contentDOM = part('pre', 'hljs')
  contentDOM.spellcheck = false
  const fold = iconButton(() => {
    setCollapsed(!isCollapsed)
    if (isCollapsed) leave()
    setAttribute('collapsed', isCollapsed)
  })
  const language = document.createElement('select')
  let isByMouse = false
  language.addEventListener('pointerdown', ({ pointerType }) => {
    isByMouse = pointerType === 'mouse'
  })
  language.onblur = () => {
    isByMouse = false
  }
  language.onchange = () => {
    setAttribute('language', language.value)
    console.log('语言已切换到:', language.value)
    // The next letters would choose another language. Whoever came by keyboard goes on with the arrow keys.
    if (isByMouse) view.focus()
  }
  const copy = iconButton(async () => {
    const text = node.textContent
    if (!text || !(await copyTextToClipboard(text))) return
    console.log('代码已复制:', `${text.slice(0, 50)}...`)
    label(copy, Check, translate('common.copied.label'))
    setTimeout(render, COPIED_FOR)
  })
  const languageField = part('span', 'code-block-language', [language, iconElement(ChevronDown, 14)])
  const header = part('div', 'code-block-header', [fold, languageField, copy], {
    contenteditable: 'false',
    'data-export-exclude': '',
  })
  const dom = part('div', 'node-codeBlock code-block', [header, contentDOM])

  function setAttribute(name: string, value: unknown) {
    const position = getPos()
    if (position === undefined || !editor.isEditable) return
    view.dispatch(view.state.tr.setNodeAttribute(position, name, value))
  }

  /** Takes the caret out of the code, which would stay in sight with it: to the next text, or else to the last one. */
  function leave() {
    const { doc, selection, tr: transaction } = view.state
    const position = getPos()
    if (position === undefined || selection.$head.start() !== position + 1) return
    const $after = doc.resolve(position + node.nodeSize)
    const caret = Selection.findFrom($after, 1, true) ?? Selection.findFrom(doc.resolve(position), -1, true)
    if (caret) view.dispatch(transaction.setSelection(caret))
  }

  function setCollapsed(collapsed: boolean) {
    isCollapsed = collapsed
    dom.classList.toggle('is-collapsed', collapsed)
    label(
      fold,
      collapsed ? ChevronRight : ChevronDown,
      translate(collapsed ? 'memo.code.show' : 'memo.code.hide'),
    )
    fold.ariaExpanded = String(!collapsed)
  }

  function render() {
    const { id, language: stored } = node.attrs
    if (id) dom.dataset.id = id
    setCollapsed(isCollapsed)
    label(copy, Copy, translate('memo.code.copy'))
    language.ariaLabel = translate('memo.code.language')
    language.disabled = !editor.isEditable
    languageField.classList.toggle('is-fixed', language.disabled)
    const chosen = stored || 'plaintext'
    const options = chosen in LANGUAGES ? LANGUAGES : { [chosen]: chosen, ...LANGUAGES }
    // A list of forty for every block would cost more than the block.
    const fill = (languages: Record<string, string>) =>
      language.replaceChildren(
        ...Object.entries(languages).map(([value, name]) => new Option(name, value, false, value === chosen)),
      )
    // A list that is filled stays: the arrow keys choose one language after the other.
    language.value = chosen
    if (language.value !== chosen) fill({ [chosen]: options[chosen] })
    language.onpointerdown = language.onfocus = () => {
      if (language.options.length === 1) fill(options)
    }
  }
  render()
  const stopListening = i18n.onChange(render)
  const endFollowing = followEditable(editor, render)

  const codeView: NodeView = {
    dom,
    contentDOM,
    update(next) {
      const isSame = next.sameMarkup(node)
      if (next.attrs.collapsed !== node.attrs.collapsed) isCollapsed = next.attrs.collapsed
      node = next
      if (!isSame) render()
      return true
    },
    stopEvent: ({ target }) => header.contains(target as globalThis.Node),
    // On iOS, Enter divides the <pre>. Where ProseMirror doesn't see the new half, it takes the text in there for deleted.
    ignoreMutation: ({ type, target }) =>
      type !== 'selection' && (header.contains(target) || (type === 'attributes' && target === dom)),
    destroy() {
      stopListening()
      endFollowing()
    },
  }
  return keepToBlock(codeView, first)
}

function iconButton(act: () => void): HTMLButtonElement {
  const button = part('button', 'code-block-button', [], { type: 'button' }) as HTMLButtonElement
  // The caret stays where it is.
  button.onmousedown = event => event.preventDefault()
  button.onclick = act
  return button
}

function label(button: HTMLButtonElement, icon: typeof Copy, text: string) {
  button.replaceChildren(iconElement(icon, 16))
  button.title = text
  button.ariaLabel = text
}
