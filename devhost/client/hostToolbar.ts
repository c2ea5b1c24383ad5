import './hostToolbar.css'
import type { LucideIcon } from 'lucide-react'
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import type {
  ContainerSelection,
  EditorSelectionPayload,
} from '../../src/rizi3/app/editor/selectionReport.ts'
import { MEMO_ACTIONS } from '../../src/rizi3/editing/actions.ts'
import { type AppLocale, type TextKey, translateTo } from '../../src/rizi3/shell/i18n.ts'
import { Icon } from '../../src/rizi3/ui/Icon.tsx'
import type { Send, ToolbarButton } from '../feature.ts'
import { features } from '../features/index.ts'
import { make } from './make.ts'
import type { MemoAddress } from './memoAddress.ts'

type ReportedState = NonNullable<ToolbarButton['state']>

/** Whether the selection report has a state: a field of its own on the web, a word of `formatStyle` in the native app. */
const reports = (selection: EditorSelectionPayload, [web, app = web]: ReportedState): boolean =>
  'formatStyle' in selection && !(web in selection)
    ? selection.formatStyle.includes(app)
    : Boolean((selection as ContainerSelection)[web])

type Details = Pick<ToolbarButton, 'payload' | 'state' | 'isPossible'>

const button = (action: keyof typeof MEMO_ACTIONS, command: string, details?: Details): ToolbarButton => {
  const { text, icon } = MEMO_ACTIONS[action]
  return { text, icon, command, ...details }
}

const heading = (action: keyof typeof MEMO_ACTIONS, level: number, state: keyof ContainerSelection) =>
  button(action, 'editor.block.heading', { payload: { level }, state: [state] })

const list = (type: 'taskList' | 'bulletList' | 'orderedList', inApp?: string) =>
  button(type, 'editor.list.toggle', { payload: { type }, state: [type, inApp] })

const alignment = (action: 'alignLeft' | 'alignCenter' | 'alignRight', align: string, inApp: string) =>
  button(action, 'editor.align.set', { payload: { align }, state: [action, inApp] })

const whenReported = (state: keyof ContainerSelection): Details => ({
  isPossible: selection => reports(selection, [state]),
})

const BUTTONS: readonly (readonly ToolbarButton[])[] = [
  [
    button('undo', 'editor.history.undo', whenReported('undo')),
    button('redo', 'editor.history.redo', whenReported('redo')),
  ],
  [
    heading('heading1', 1, 'h1'),
    heading('heading2', 2, 'h2'),
    heading('heading3', 3, 'h3'),
    heading('text', 0, 'paragraph'),
  ],
  [
    button('bold', 'editor.text.bold', { state: ['bold'] }),
    button('italic', 'editor.text.italic', { state: ['italic'] }),
    button('underline', 'editor.text.underline', { state: ['underline'] }),
    button('strike', 'editor.text.strike', { state: ['strike'] }),
  ],
  [list('taskList'), list('bulletList', 'bullet'), list('orderedList', 'ordered')],
  [
    alignment('alignLeft', 'left', 'justifyLeft'),
    alignment('alignCenter', 'center', 'justifyCenter'),
    alignment('alignRight', 'right', 'justifyRight'),
    button('outdent', 'editor.indent.adjust', { payload: { delta: -1 }, ...whenReported('outdent') }),
    button('indent', 'editor.indent.adjust', { payload: { delta: 1 }, ...whenReported('indent') }),
  ],
  [
    button('blockquote', 'editor.block.quote', { state: ['blockquote'] }),
    button('codeBlock', 'editor.block.code'),
    button('divider', 'editor.block.horizontalRule', { state: ['horizontalRule'] }),
  ],
  ...features.flatMap(({ toolbar }) => (toolbar ? [toolbar] : [])),
]

/** Where the editor gets a colour, `none` takes it away. */
const COLORS = ['none', '#d1433f', '#c77a12', '#2f7d4f', '#2f6fb5', '#8a5cb8']
const HIGHLIGHTS = ['none', '#fbd9d7', '#fdecc8', '#d5efdd', '#d6e6f7', '#e8dcf5']

/** The host's own toolbar for an open memo. It sends the commands and shows what the editor tells of the selection. */
export function hostToolbar(language: MemoAddress['language'], send: Send) {
  const labels: ((lng: AppLocale) => void)[] = []
  const label = (element: HTMLElement, text: TextKey) => {
    labels.push(lng => {
      element.title = translateTo(lng, text)
      element.ariaLabel = element.title
    })
    return element
  }
  const draw = (icon: LucideIcon) => renderToStaticMarkup(createElement(Icon, { icon }))

  const buttons = new Map<HTMLElement, ToolbarButton>()
  const groups = BUTTONS.map(group =>
    make(
      'span',
      {},
      group.map(button => {
        const { text, icon, command, payload = {} } = button
        const element = label(make('button'), text)
        element.innerHTML = draw(icon)
        element.onclick = () => send(command, payload)
        buttons.set(element, button)
        return element
      }),
    ),
  )

  const colors = (action: 'textColor' | 'highlight', command: string, choices: readonly string[]) => {
    const { text, icon } = MEMO_ACTIONS[action]
    const opener = label(make('summary'), text)
    opener.innerHTML = draw(icon)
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

  const speak = (lng: AppLocale) => labels.forEach(show => void show(lng))
  speak(language)

  return {
    element,
    speak,
    /** Takes the editor's report of the selection. */
    show(selection: EditorSelectionPayload) {
      for (const [element, { state, isPossible }] of buttons) {
        if (state) element.ariaPressed = String(reports(selection, state))
        element.toggleAttribute('disabled', isPossible?.(selection) === false)
      }
    },
  }
}
