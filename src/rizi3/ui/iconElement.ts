import type { LucideIcon } from 'lucide-react'
import type { ReactElement } from 'react'
import { getOrAdd } from '../../common/getOrAdd.ts'

interface IconData {
  size: number
  node: readonly (readonly [tag: string, attributes: Readonly<Record<string, string>>])[]
}

const SVG = 'http://www.w3.org/2000/svg'

const drawn = new Map<LucideIcon, Map<number, SVGSVGElement>>()

/** `Icon` for code without React, such as plain node views. */
export function iconElement(icon: LucideIcon, size = 18): SVGSVGElement {
  const sizes = getOrAdd(drawn, icon, () => new Map<number, SVGSVGElement>())
  return getOrAdd(sizes, size, () => drawIcon(icon, size)).cloneNode(true) as SVGSVGElement
}

function drawIcon(icon: LucideIcon, size: number): SVGSVGElement {
  const { node, size: box } = dataOf(icon)
  const svg = draw('svg', {
    viewBox: `0 0 ${box} ${box}`,
    width: size,
    height: size,
    fill: 'none',
    stroke: 'currentColor',
    'stroke-width': (1.5 * box) / size,
    'stroke-linecap': 'round',
    'stroke-linejoin': 'round',
    'aria-hidden': 'true',
  })
  for (const [tag, { key: _, ...attributes }] of node) svg.append(draw(tag, attributes))
  return svg as SVGSVGElement
}

/** Lucide exports its drawings only inside of components: each hands its own to a shared one. Check when upgrading it. */
function dataOf(icon: LucideIcon): IconData {
  const { render } = icon as unknown as { render(props: object, ref: null): ReactElement<{ icon: IconData }> }
  return render({}, null).props.icon
}

function draw(tag: string, attributes: object): SVGElement {
  const element = document.createElementNS(SVG, tag)
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value))
  return element
}
