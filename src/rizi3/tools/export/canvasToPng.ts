/** Nothing when the browser could not draw a canvas of that size. */
export async function canvasToPng(canvas: HTMLCanvasElement): Promise<Blob | null> {
  const png = await new Promise<Blob | null>(resolve => canvas.toBlob(resolve, 'image/png'))
  return png?.size ? png : null
}
