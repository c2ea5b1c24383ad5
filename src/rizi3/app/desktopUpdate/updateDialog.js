// Runs in the host's main window: the editor that has put it there may be gone when somebody presses a button.
const CSS = [
  '.memo-update-layer{position:fixed;inset:0;z-index:2147483646;box-sizing:border-box;display:flex;width:100%;height:100%;max-width:none;max-height:none;margin:0;padding:16px;border:0;background:rgb(0 0 0 / 40%);font:14px/20px system-ui,sans-serif}',
  '.memo-update-layer::backdrop{background:none}',
  '.memo-update-card{box-sizing:border-box;width:460px;max-width:calc(100vw - 32px);max-height:100%;margin:auto;padding:24px;overflow:auto;border-radius:14px;background:#fff;color:#1f2329;box-shadow:0 12px 40px rgb(0 0 0 / 24%);outline:0}',
  '.memo-update-header{text-align:center}',
  '.memo-update-logo{display:grid;height:100px;place-items:center}',
  '.memo-update-logo svg{width:56px;height:56px;color:#005eff}',
  '.memo-update-title{margin:0;font-size:18px;font-weight:600;line-height:26px}',
  '.memo-update-hint{margin:8px 0 24px;color:#646a73;text-align:center;white-space:pre-line;overflow-wrap:anywhere}',
  '.memo-update-buttons{display:flex;flex-direction:column;gap:8px}',
  '.memo-update-btn{min-height:40px;padding:8px 16px;border:0;border-radius:8px;background:rgb(31 35 41 / 6%);color:inherit;font:500 14px/20px inherit;font-family:inherit;cursor:pointer}',
  '.memo-update-btn:hover:not(:disabled){filter:brightness(.94)}',
  '.memo-update-btn:focus-visible{outline:2px solid #005eff;outline-offset:1px}',
  '.memo-update-btn:disabled{opacity:.5;cursor:default}',
  '.memo-update-btn-primary{background:#005eff;color:#fff}',
  '@media (prefers-color-scheme:dark){.memo-update-card{background:#26282c;color:#e8eaed}.memo-update-hint{color:#a7adb7}.memo-update-btn{background:rgb(255 255 255 / 9%)}.memo-update-btn-primary,.memo-update-btn-primary:hover{background:#76a9ff;color:#0a1c3d}.memo-update-logo svg{color:#76a9ff}}',
].join('\n')
const SVG = 'http://www.w3.org/2000/svg'
const ARROW = {
  d: 'M12 3v12m-5-5 5 5 5-5M4 20h16',
  fill: 'none',
  stroke: 'currentColor',
  'stroke-width': '1.5',
  'stroke-linecap': 'round',
  'stroke-linejoin': 'round',
}
let shown = null
let focused = null

function make(tag, className, children) {
  const element = Object.assign(document.createElement(tag), { className })
  element.append(...children)
  return element
}

function draw(tag, attributes) {
  const element = document.createElementNS(SVG, tag)
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value)
  return element
}

/** What has the focus, also in an editor's frame, into which browsers don't give it back. */
function findFocused(root = document) {
  const element = root.activeElement
  const inner = element?.contentDocument ?? element?.shadowRoot
  return inner ? findFocused(inner) : element
}

async function restart() {
  const { updater, squirrelUpdater } = window.orvikDesktop?.api ?? {}
  const able = [updater, squirrelUpdater].find(each => each?.quitAndInstall)
  if (!able) throw new Error('The desktop shell offers no restart')
  await able.quitAndInstall()
}

window.__memoCloseUpdateModal = () => {
  shown?.remove()
  shown = null
  // Only to a text: the next letter would replace what a database's cell holds.
  if (focused?.isContentEditable) focused.focus({ preventScroll: true })
  focused = null
}

window.__memoOpenUpdateModal = ({ title, hint, primaryLabel, forceUpdate }) => {
  window.__memoCloseUpdateModal()
  const logo = draw('svg', { viewBox: '0 0 24 24', 'aria-hidden': 'true' })
  logo.append(draw('path', ARROW))
  const header = [make('div', 'memo-update-logo', [logo]), make('h2', 'memo-update-title', [title])]
  const words = make('p', 'memo-update-hint', [hint])
  const primary = make('button', 'memo-update-btn memo-update-btn-primary', [primaryLabel])
  const later = make('button', 'memo-update-btn', ['Later'])
  const buttons = make('div', 'memo-update-buttons', forceUpdate ? [primary] : [primary, later])
  const card = make('div', 'memo-update-card', [make('div', 'memo-update-header', header), words, buttons])
  const dialog = make('dialog', 'memo-update-layer', [make('style', '', [CSS]), card])
  // Somebody may be writing: the next space must press no button.
  Object.assign(card, { tabIndex: -1, autofocus: true })
  dialog.setAttribute('aria-label', title)
  words.setAttribute('role', 'status')

  primary.onclick = async () => {
    primary.disabled = true
    try {
      await restart()
    } catch (error) {
      console.warn('[memo-update] restart failed', error)
      words.textContent = 'Update failed, please try again later'
      primary.disabled = false
    }
  }
  later.onclick = window.__memoCloseUpdateModal
  if (forceUpdate) dialog.oncancel = event => event.preventDefault()
  dialog.onclose = () => {
    // Browsers close a dialog at the second Escape, whatever became of "cancel".
    if (forceUpdate) dialog.showModal()
    else window.__memoCloseUpdateModal()
  }
  shown = dialog
  focused = findFocused()
  document.body.append(dialog)
  dialog.showModal()
}

window.__memoFireUpdateNotification = ({ title, hint }) => {
  if (window.Notification?.permission !== 'granted') return
  const notification = new Notification(title, { body: hint, tag: 'memo-update' })
  notification.onclick = () => {
    window.focus()
    notification.close()
  }
}
