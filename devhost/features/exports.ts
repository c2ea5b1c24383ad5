import type { ToHost } from '../../src/rizi3/shell/bus/hostEvents.ts'
import type {} from '../../src/rizi3/tools/export/listenForExports.ts'
import { openHostPanel } from '../client/hostPanel.ts'
import { make } from '../client/make.ts'
import type { HostFeature } from '../feature.ts'

export const exports: HostFeature = {
  title: 'Export',
  buttons: ({ memo }) => [
    {
      label: 'As an image',
      cmdId: 'editor.export.request',
      params: { format: 'image', title: memo, fileName: memo },
    },
    { label: 'As HTML', cmdId: 'editor.export.request', params: { format: 'html', title: memo } },
  ],
  answers: () => ({
    'editor.export.response'(result) {
      const { ok, html, dataUrl, error, ...facts } = result as unknown as ToHost['editor.export.response']
      const shown: Node[] = []
      if (dataUrl) shown.push(make('img', { src: dataUrl, alt: 'The exported memo' }))
      // Without the right to run scripts, like the programs that print it.
      if (html) {
        const frame = make('iframe', { srcdoc: html, title: 'The exported memo' })
        frame.setAttribute('sandbox', '')
        frame.className = 'exported'
        shown.push(frame)
      }
      shown.push(make('p', { textContent: ok ? JSON.stringify(facts) : String(error) }))
      openHostPanel(ok ? 'Exported' : 'The export failed', shown)
      return undefined
    },
  }),
}
