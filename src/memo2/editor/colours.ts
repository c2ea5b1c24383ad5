import { Scope } from 'parchment'
import { ColorAttributor } from 'quill/formats/color.js'

/** Colours that people choose for light paper must also be read on dark paper, and the other way round. */
class ReadableColour extends ColorAttributor {
  override add(node: HTMLElement, value: string): boolean {
    if (!super.add(node, value)) return false
    const isLight = lightness(this.value(node)) > 0.55
    node.classList.toggle(`light-${this.keyName}`, isLight)
    node.classList.toggle(`dark-${this.keyName}`, !isLight)
    return true
  }

  override remove(node: HTMLElement): void {
    super.remove(node)
    node.classList.remove(`light-${this.keyName}`, `dark-${this.keyName}`)
    if (!node.className) node.removeAttribute('class')
  }
}

export const TextColour = new ReadableColour('color', 'color', { scope: Scope.INLINE })
export const GroundColour = new ReadableColour('background', 'background-color', { scope: Scope.INLINE })

/** How light a colour such as "#ffe27a" is to the eye, from 0 to 1. */
function lightness(colour: string): number {
  const [red, green, blue] = colour.match(/[\da-f]{2}/gi)?.map(digits => Number.parseInt(digits, 16)) ?? [
    0, 0, 0,
  ]
  return (0.3 * red + 0.59 * green + 0.11 * blue) / 255
}
