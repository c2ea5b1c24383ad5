import './hostToolbar.css'
import { Table } from 'lucide-react'
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import type { ContainerSelection, EditorSelectionPayload } from '../../src/rizi3/collab/selectionReport.ts'
import { MEMO_ACTIONS } from '../../src/rizi3/editing/actions.ts'
import { i18n } from '../../src/rizi3/shell/i18n.ts'
import { Icon } from '../../src/rizi3/ui/Icon.tsx'
import { make } from './make.ts'
import type { MemoAddress } from './memoAddress.ts'

type Send = (command: string, payload?: object) => void

/** The host draws its own buttons. Those of features can't be read here: their records load the editor's styles. */
const DRAWN = { ...MEMO_ACTIONS, table: { text: 'editor.table.label', icon: Table } }

type ActionName = keyof typeof DRAWN

interface ToolbarButton {
  action: ActionName
  command: string
  payload?: object
  /** What the selection report calls it: on the web, and where that differs, in the native app. */
  state?: readonly [web: keyof ContainerSelection, app?: string]
}

const BUTTONS: readonly (readonly ToolbarButton[])[] = [
  [
    { action: 'undo', command: 'editor.history.undo' },
    { action: 'redo', command: 'editor.history.redo' },
  ],
  [
    { action: 'heading1', command: 'editor.block.heading', payload: { level: 1 }, state: ['h1'] },
    { action: 'heading2', command: 'editor.block.heading', payload: { level: 2 }, state: ['h2'] },
    { action: 'heading3', command: 'editor.block.heading', payload: { level: 3 }, state: ['h3'] },
    { action: 'text', command: 'editor.block.heading', payload: { level: 0 }, state: ['paragraph'] },
  ],
  [
    { action: 'bold', command: 'editor.text.bold', state: ['bold'] },
    { action: 'italic', command: 'editor.text.italic', state: ['italic'] },
    { action: 'underline', command: 'editor.text.underline', state: ['underline'] },
    { action: 'strike', command: 'editor.text.strike', state: ['strike'] },
  ],
  [
    {
      action: 'taskList',
      command: 'editor.list.toggle',
      payload: { type: 'taskList' },
      state: ['taskList'],
    },
    {
      action: 'bulletList',
      command: 'editor.list.toggle',
      payload: { type: 'bulletList' },
      state: ['bulletList', 'bullet'],
    },
    {
      action: 'orderedList',
      command: 'editor.list.toggle',
      payload: { type: 'orderedList' },
      state: ['orderedList', 'ordered'],
    },
  ],
  [
    {
      action: 'alignLeft',
      command: 'editor.align.set',
      payload: { align: 'left' },
      state: ['alignLeft', 'justifyLeft'],
    },
    {
      action: 'alignCenter',
      command: 'editor.align.set',
      payload: { align: 'center' },
      state: ['alignCenter', 'justifyCenter'],
    },
    {
      action: 'alignRight',
      command: 'editor.align.set',
      payload: { align: 'right' },
      state: ['alignRight', 'justifyRight'],
    },
    { action: 'outdent', command: 'editor.indent.adjust', payload: { delta: -1 } },
    { action: 'indent', command: 'editor.indent.adjust', payload: { delta: 1 } },
  ],
  [
    { action: 'blockquote', command: 'editor.block.quote', state: ['blockquote'] },
    { action: 'codeBlock', command: 'editor.block.code' },
    { action: 'divider', command: 'editor.block.horizontalRule', state: ['horizontalRule'] },
    { action: 'table', command: 'editor.insert.table' },
  ],
]

/** Of these, the editor tells whether they can be done now. */
const isReported = (action: ActionName) =>
  action === 'undo' || action === 'redo' || action === 'indent' || action === 'outdent'

/** Where the editor gets a colour, `none` takes it away. */
const COLORS = ['none', '#d1433f', '#c77a12', '#2f7d4f', '#2f6fb5', '#8a5cb8']
const HIGHLIGHTS = ['none', '#fbd9d7', '#fdecc8', '#d5efdd', '#d6e6f7', '#e8dcf5']

/** The host's own toolbar for an open memo. It sends the commands and shows what the editor tells of the selection. */
export function hostToolbar(language: MemoAddress['language'], send: Send) {
  const labelOf = (action: ActionName) => i18n.t(DRAWN[action].text, { lng: language })
  const icon = (action: ActionName) => renderToStaticMarkup(createElement(Icon, { icon: DRAWN[action].icon }))

  const buttons = new Map<HTMLElement, ToolbarButton>()
  const groups = BUTTONS.map(group =>
    make(
      'span',
      {},
      group.map(button => {
        const { action, command, payload = {} } = button
        const element = make('button', { title: labelOf(action), ariaLabel: labelOf(action) })
        element.innerHTML = icon(action)
        element.onclick = () => send(command, payload)
        buttons.set(element, button)
        return element
      }),
    ),
  )

  const colors = (action: ActionName, command: string, choices: readonly string[]) => {
    const opener = make('summary', { title: labelOf(action), ariaLabel: labelOf(action) })
    opener.innerHTML = icon(action)
    const swatches = choices.map(color => {
      const swatch = make('button', { title: color, ariaLabel: color })
      swatch.style.background = color
      swatch.onclick = () => {
        send(command, color === 'none' ? {} : { color })
        panel.open = false
      }
      return swatch
    })
    const panel = make('details', {}, [opener, make('div', { className: 'swatches' }, swatches)])
    return panel
  }

  const element = make('div', { className: 'host-toolbar', role: 'toolbar' }, [
    ...groups,
    make('span', {}, [
      colors('textColor', 'editor.text.color', COLORS),
      colors('highlight', 'editor.text.highlight', HIGHLIGHTS),
    ]),
  ])
  // A press must not take the caret out of the memo, as a native toolbar doesn't.
  element.onmousedown = event => event.preventDefault()

  return {
    element,
    /** Takes the editor's report of the selection. */
    show(selection: EditorSelectionPayload) {
      const says = (web: keyof ContainerSelection, app: string = web) =>
        'formatStyle' in selection && !(web in selection)
          ? selection.formatStyle.includes(app)
          : Boolean((selection as ContainerSelection)[web])
      for (const [element, { action, state }] of buttons) {
        if (state) element.ariaPressed = String(says(...state))
        const isPossible = action === 'table' ? !selection.inTable : !isReported(action) || says(action)
        element.toggleAttribute('disabled', !isPossible)
      }
    },
  }
}
