/**
 * Lets the height of a picture shrink with it when the screen is too narrow for it. An animation that has ended
 * outweighs the sizes that the mail gives, and shows nowhere in its HTML.
 */
export function keepProportions(root: HTMLElement) {
  for (const picture of root.querySelectorAll('img')) {
    const [width, height] = [wantedPixels(picture, 'width'), wantedPixels(picture, 'height')]
    const isSqueezed = picture.offsetWidth < width && Math.abs(picture.offsetHeight - height) < 1
    const kept = { height: 'auto', aspectRatio: `${width} / ${height}` }
    // Without a start of its own, Chromium lets the proportions of the loaded file outweigh these.
    if (isSqueezed) picture.animate([kept, kept], { fill: 'forwards' })
  }
}

function wantedPixels(picture: HTMLImageElement, side: 'width' | 'height'): number {
  const lengths = [picture.style[side], picture.getAttribute(side) ?? '']
  return Number.parseFloat(lengths.find(length => /^[\d.]+(px)?$/.test(length)) ?? '0')
}
