import { part } from '../../ui/part.ts'

/** The picture of a map that has only its root topic. */
export function defaultPreview(topic: string): string {
  const label = part('span', '', [topic]).innerHTML
  const width = [...topic].reduce((sum, sign) => sum + (sign.charCodeAt(0) > 0x2e7f ? 25 : 14), 64)
  const box = `width="${width - 2}" height="54" rx="27" fill="#4c4f69"`
  const text = `x="${width / 2}" y="37" text-anchor="middle" font-family="sans-serif" font-size="25" fill="#fff"`
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="56" viewBox="0 0 ${width} 56"><rect x="1" y="1" ${box}/><text ${text}>${label.replaceAll('&nbsp;', ' ')}</text></svg>`
}
