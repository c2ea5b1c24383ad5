import type { CSSProperties, MouseEvent, Ref } from 'react'
import { openLink } from '../../../editing/links/openLink.ts'

interface DiagramSvgViewProps {
  svg: string
  /** Within the element, as wide as the element, or in its own size. */
  fit?: 'contain' | 'stretch' | 'natural'
  maxHeight?: number
  className?: string
  style?: CSSProperties
  ref?: Ref<HTMLDivElement>
}

/** Shows the picture of a diagram. */
export function DiagramSvgView({
  svg,
  fit = 'contain',
  maxHeight,
  className = '',
  style,
  ref,
}: DiagramSvgViewProps) {
  const ratio = fit === 'contain' && maxHeight ? aspectRatio(svg) : undefined
  const variables = {
    ...(maxHeight && { '--diagram-svg-max-height': `${maxHeight}px` }),
    ...(ratio && { '--diagram-svg-width': `min(100%, ${(maxHeight! * ratio).toFixed(2)}px)` }),
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only leads the clicks of links
    // biome-ignore lint/a11y/useKeyWithClickEvents: Enter on a link is a click
    <div
      ref={ref}
      className={`diagram-svg is-${fit} ${className}`}
      style={{ ...style, ...variables } as CSSProperties}
      onClick={followLink}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: it was cleaned when it was drawn
      dangerouslySetInnerHTML={{ __html: svg }}
    />
  )
}

function followLink(event: MouseEvent) {
  const link = (event.target as Element).closest('a')
  if (!link) return
  event.preventDefault()
  event.stopPropagation()
  openLink(link.getAttribute('href') ?? link.getAttribute('xlink:href') ?? '')
}

function aspectRatio(svg: string): number | undefined {
  const viewBox = /<svg[^>]*\sviewBox="([^"]*)"/.exec(svg)?.[1]
  const [, , width, height] =
    viewBox
      ?.trim()
      .split(/[\s,]+/)
      .map(Number) ?? []
  const ratio = width / height
  return Number.isFinite(ratio) && ratio > 0 ? ratio : undefined
}
