import { make } from './make.ts'

type Params = Record<string, unknown>

/**
 * A button of the panel: it sends a command to the page, or does something of its own. One with `isOn` shows whether
 * what it does is in force.
 */
export type PanelButton =
  | { label: string; cmdId: number | string; params?: Params }
  | { label: string; run(): void; isOn?(): boolean }

/** A button that switches something on and off, and shows which it is. */
export function toggle(label: string, set: (isOn: boolean) => void, isOn = false): PanelButton {
  let isOnNow = isOn
  return {
    label,
    isOn: () => isOnNow,
    run() {
      isOnNow = !isOnNow
      set(isOnNow)
    },
  }
}

/**
 * Buttons that play the app's side of a page, by group. A pressed command stays in the form below them, where it can be
 * changed and sent again; any other command can be written there, too. Without `send` there is no form.
 */
export function commandPanel(
  groups: Record<string, readonly PanelButton[]>,
  send?: (cmdId: number | string, params?: Params) => void,
): HTMLElement {
  const name = make('input', { placeholder: 'Command', ariaLabel: 'Command', required: true })
  const content = make('textarea', { ariaLabel: 'Content as JSON', rows: 3, spellcheck: false, value: '{}' })
  const form = make('form', {}, [name, content, make('button', { textContent: 'Send' })])

  form.onsubmit = event => {
    event.preventDefault()
    const params = parsed(content.value)
    content.setCustomValidity(params ? '' : 'This is not a JSON object.')
    if (params) send?.(/^\d+$/.test(name.value) ? Number(name.value) : name.value, params)
    else form.reportValidity()
  }
  content.oninput = () => content.setCustomValidity('')

  function press(button: PanelButton) {
    if ('run' in button) return button.run()
    name.value = String(button.cmdId)
    content.value = JSON.stringify(button.params ?? {}, null, 2)
    content.setCustomValidity('')
    send?.(button.cmdId, button.params ?? {})
  }

  const marks: (() => void)[] = []
  const markAll = () => marks.forEach(mark => void mark())

  function draw(button: PanelButton): HTMLElement {
    const element = make('button', { textContent: button.label, onclick: () => press(button) })
    const isOn = 'run' in button && button.isOn
    if (isOn) marks.push(() => element.setAttribute('aria-pressed', String(isOn())))
    return element
  }

  const panel = make('section', { className: 'commands', onclick: markAll }, [
    ...Object.entries(groups).map(([title, buttons]) => group(title, buttons.map(draw))),
    ...(send ? [form] : []),
  ])
  markAll()
  return panel
}

/** A group that stays folded or open wherever the panel is shown again. */
function group(title: string, buttons: HTMLElement[]): HTMLElement {
  const key = `panel-group:${title}`
  const element = make('details', { open: localStorage.getItem(key) !== 'closed' }, [
    make('summary', { textContent: title }),
    make('div', {}, buttons),
  ])
  element.ontoggle = () => localStorage.setItem(key, element.open ? 'open' : 'closed')
  return element
}

function parsed(text: string): Params | undefined {
  try {
    const value: unknown = JSON.parse(text || '{}')
    return value && typeof value === 'object' && !Array.isArray(value) ? (value as Params) : undefined
  } catch {
    return undefined
  }
}
