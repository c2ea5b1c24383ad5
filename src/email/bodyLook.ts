const LOOK = [
  'background-color',
  'background-image',
  'background-repeat',
  'background-position',
  'background-size',
  'color',
  'font-family',
  'font-size',
  'line-height',
  'text-align',
]

/** Gives the surface the colours, font and direction that a mail sets on its own `body`, and nothing of its layout. */
export function wearBodyLook(surface: HTMLElement, body: HTMLElement) {
  surface.removeAttribute('style')
  surface.dir = body.dir
  surface.style.backgroundColor = body.getAttribute('bgcolor') ?? ''
  surface.style.color = body.getAttribute('text') ?? ''
  for (const name of LOOK) {
    const value = body.style.getPropertyValue(name)
    if (value) surface.style.setProperty(name, value)
  }
}
