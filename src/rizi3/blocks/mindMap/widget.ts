import MindElixir, { type MindElixirInstance } from 'mind-elixir'
import { en, ja, zh_CN } from 'mind-elixir/i18n'
import widgetStyles from 'mind-elixir/style.css?inline'
import { escapeHtml } from '../../../common/escapeHtml.ts'
import { openLink } from '../../editing/links/openLink.ts'
import { getContainer } from '../../shell/container.ts'
import { i18n } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { createLongPressTracker } from '../../ui/touch/createLongPressTracker.ts'
import { cleanMap } from './cleanMap.ts'
import { cropMindMapPreview } from './cropMindMapPreview.ts'
import { defaultMap, type MindMapData, rootOf } from './mapData.ts'

export type MindMapWidget = MindElixirInstance

const LEAST_SCALE = 0.6

const LANGUAGES: Readonly<Record<string, typeof en>> = { en, ja, zh: zh_CN }

/**
 * Puts the widget into an element. It looks for what is under the pointer in the document only, so in a shadow root it
 * lives outside and is shown through a slot.
 */
export function openWidget(place: HTMLElement, data: unknown, isReadOnly: boolean) {
  const frame = document.createElement('div')
  const style = document.createElement('style')
  const element = document.createElement('div')
  frame.style.cssText = element.style.cssText = 'width: 100%; height: 100%'
  style.textContent = widgetStyles
  frame.append(style, element)
  const host = getContainer()?.shadowRoot?.host
  if (host) {
    const slot = document.createElement('slot')
    frame.slot = slot.name = 'richkit-mind-map'
    host.append(frame)
    place.replaceChildren(slot)
  } else place.replaceChildren(frame)

  const widget = new MindElixir({
    el: element,
    direction: 1,
    toolBar: false,
    keypress: !isReadOnly,
    editable: !isReadOnly,
    contextMenu: !isReadOnly && {
      focus: false,
      link: true,
      locale: LANGUAGES[i18n.language.slice(0, 2)] ?? en,
    },
    // What it would write as HTML is text.
    markdown: text => escapeHtml(String(text ?? '')),
  })
  const map = withTheme(cleanMap(data))
  widget.init(map as Parameters<MindMapWidget['init']>[0])
  const centring = setTimeout(() => centre(widget), 50)
  for (const name of ['click', 'auxclick']) widget.container.addEventListener(name, followLink, true)
  const endTouches = isReadOnly ? undefined : listenForTouches(widget)
  return {
    widget,
    end() {
      clearTimeout(centring)
      endTouches?.()
      widget.destroy()
      frame.remove()
    },
  }
}

/** Shows the whole map, or of a large one its root, still readable. */
function centre(widget: MindMapWidget) {
  widget.scaleFit()
  if (widget.scaleVal >= LEAST_SCALE) return
  widget.scaleVal = LEAST_SCALE
  widget.toCenter()
}

function withTheme(map: MindMapData): MindMapData {
  const { THEME } = MindElixir
  const theme = { ...THEME, ...map.theme, cssVar: { ...THEME.cssVar, ...map.theme?.cssVar } }
  return { ...map, nodeData: rootOf(map) ?? defaultMap().nodeData, theme }
}

function followLink(event: Event) {
  const link = event.target instanceof Element && event.target.closest('a')
  if (!link) return
  event.preventDefault()
  event.stopPropagation()
  openLink(link.getAttribute('href') ?? '')
}

const isTopic = (target: EventTarget | null): target is HTMLElement =>
  target instanceof Element && target.closest('me-tpc') !== null

/** A finger that rests on a topic opens the menu that the right mouse button opens elsewhere. */
function listenForTouches(widget: MindMapWidget): () => void {
  const { container, bus } = widget
  let touched: { topic: Element; clientX: number; clientY: number } | undefined
  const tracker = createLongPressTracker(() => {
    if (!touched) return
    const { topic, clientX, clientY } = touched
    widget.selectNode(topic as Parameters<MindMapWidget['selectNode']>[0])
    bus.fire('showContextMenu', { target: topic, clientX, clientY } as unknown as MouseEvent)
  })
  const ends = new AbortController()
  const listen = <Name extends keyof HTMLElementEventMap>(
    name: Name,
    listener: (event: HTMLElementEventMap[Name]) => void,
  ) => container.addEventListener(name, listener, { capture: true, signal: ends.signal })
  listen('touchstart', event => {
    const [{ clientX, clientY }] = event.touches
    tracker.onTouchCancel()
    if (event.touches.length > 1 || !isTopic(event.target)) return
    touched = { topic: event.target.closest('me-tpc')!, clientX, clientY }
    tracker.onTouchStart(event)
  })
  listen('touchmove', tracker.onTouchMove)
  listen('touchend', tracker.onTouchEnd)
  listen('touchcancel', tracker.onTouchCancel)
  listen('contextmenu', event => {
    if (!Platform.isApp()) return
    event.preventDefault()
    event.stopPropagation()
  })
  return () => {
    tracker.dispose()
    ends.abort()
  }
}

/** The map as a picture. */
export async function drawPreview(widget: MindMapWidget): Promise<string> {
  // The export leaves out the words beside arrows and brackets, unless they look like icons.
  for (const label of widget.nodes.querySelectorAll('.svg-label')) {
    label.classList.add('icons')
    label.innerHTML = `<span>${label.innerHTML}</span>`
  }
  // The export writes the text of these as HTML.
  const written = [...widget.nodes.querySelectorAll('me-tpc > .text, .tags > span, .icons > span')]
  for (const element of written) {
    const text = escapeHtml(element.textContent ?? '')
    // Cropping puts each topic into one line, unless its text says otherwise.
    const isLong =
      element.matches('.text') && element.clientHeight > 2 * parseFloat(getComputedStyle(element).fontSize)
    const textContent = isLong ? `<div style="white-space: pre-line">${text}</div>` : text
    Object.defineProperty(element, 'childNodes', { configurable: true, value: [{ textContent }] })
  }
  try {
    const svg = (await widget.exportSvg().text()).replaceAll('&nbsp;', '\u00a0')
    // The first rectangle is a ground under the whole map.
    return cropMindMapPreview(svg.replace(/<rect[^>]*>(?:<\/rect>)?/, ''))
  } catch {
    return ''
  } finally {
    for (const element of written) Reflect.deleteProperty(element, 'childNodes')
  }
}
