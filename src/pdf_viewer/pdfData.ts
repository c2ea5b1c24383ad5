const FOLDER = './assets/pdf_viewer/data/'

declare global {
  interface Window {
    /** Called by each data script of the page with its file's name and its content in Base64. */
    receivePdfData(name: string, content: string): void
  }
}

const received = new Map<string, string>()
window.receivePdfData = (name, content) => received.set(name, content)

/** Hands the renderer the encodings, fonts and picture decoders that a document needs, each loaded on first use. */
export class PdfData {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    if (!received.has(filename)) await loadScript(`${FOLDER}${filename}.js`)
    const content = received.get(filename)
    if (content === undefined) throw new Error(`No data file is named ${filename}`)
    return Uint8Array.from(atob(content), character => character.charCodeAt(0))
  }
}

function loadScript(address: string): Promise<void> {
  const script = document.createElement('script')
  script.src = address
  return new Promise<void>((resolve, reject) => {
    script.onload = () => resolve()
    script.onerror = () => reject(new Error(`Unable to load ${address}`))
    document.head.append(script)
  }).finally(() => script.remove())
}
