import { hostBus } from '../../shell/bus/hostBus.ts'
import { EditorHostError, failedReply } from '../../shell/editorHostError.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import type { MemoExportOptions } from './exportOptions.ts'

type HostExport = Omit<MemoExportOptions, 'sourceSnapshot'> & { requestId?: string; format?: unknown }

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    /** Exports the open memo: `format` is "image" or "html". */
    'editor.export.request': HostExport
  }
  interface ToHost {
    /**
     * A picture has been saved under `fileName`; the native app gets it as `dataUrl`. An HTML document comes as `html`.
     */
    'editor.export.response': {
      requestId?: string
      format: 'image' | 'html'
      ok: boolean
      fileName?: string
      partCount?: number
      failedImageCount?: number
      dataUrl?: string
      html?: string
      errorCode?: string
      degraded?: true
      error?: string
    }
  }
}

/** Exports the memo when the host asks for it, until the returned function is called. */
export function listenForExports(): () => void {
  return hostBus.on('editor.export.request', async (request, messageId) => {
    const { requestId = messageId, format: asked, ...options } = request ?? {}
    const format = asked === 'html' ? 'html' : 'image'
    const answer = (result: object & { ok: boolean }) =>
      hostBus.emit('editor.export.response', { requestId, format, ...result })
    try {
      // It would come without what this build can't show.
      if (useEditorStore.getState().compatBlocked) throw new EditorHostError('E_DEGRADED')
      const result = await (format === 'html' ? exportHtml(options) : exportImage(options))
      if (!result.ok) throw result.error
      answer(result)
    } catch (error) {
      console.error('[export]', error)
      answer({ ok: false, ...failedReply(error, '导出失败') })
    }
  })
}

async function exportHtml(options: MemoExportOptions) {
  const { exportEditorHtml } = await import('./exportHtml.ts')
  return exportEditorHtml(options)
}

/** One promise for all requests: they go on in their order, and the last one's options win. */
let imageExport: Promise<typeof import('./exportImage.ts')> | undefined

async function exportImage(options: MemoExportOptions) {
  imageExport ??= import('./exportImage.ts').catch(error => {
    imageExport = undefined
    throw error
  })
  const { exportEditorPngDebounced } = await imageExport
  const result = await exportEditorPngDebounced(options)
  // A canvas can't be sent.
  return result.ok ? { ...result, canvas: undefined } : result
}
