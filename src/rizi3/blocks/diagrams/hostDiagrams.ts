import type { CodeDiagramData } from './source/sidecar.ts'

/** A diagram's source on its way to or from the page that the app opens for it. */
export interface DiagramMessage {
  id?: string
  languageType?: string
  src?: string
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** Has the app open its page for the source. */
    'editor.codeDiagram.edit': { id: string } & Pick<CodeDiagramData, 'src' | 'languageType'>
    /** Has the app show the picture on the whole screen. */
    'editor.codeDiagram.fullscreen': { id: string; svg: string }
    /** Has the app save the picture; `data` is a data URL. */
    'editor.codeDiagram.download': { id: string; fileName: string; mimeType: string; data: string }
    /** What was written in the page for the source. */
    'editor.codeDiagram.result': Required<DiagramMessage>
  }
  interface ToPage {
    /** Tells the page for sources which one to show. */
    'editor.codeDiagram.fill': DiagramMessage
    /** Asks that page for what was written, and hands it to the memo. */
    'editor.codeDiagram.done': DiagramMessage
  }
}
