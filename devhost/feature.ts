import type { LucideIcon } from 'lucide-react'
import type { ContainerSelection, EditorSelectionPayload } from '../src/rizi3/app/editor/selectionReport.ts'
import type { TextKey } from '../src/rizi3/shell/i18n.ts'
import type { PanelButton } from './client/commandPanel.ts'
import type { MemoAddress } from './client/memoAddress.ts'
import type { Answers } from './client/nativeFrame.ts'
import type { Person } from './people.ts'

/**
 * What one feature of the memo editor adds to the host's side of the room "Memo". It may import types of the feature,
 * but nothing that loads styles. Simulated servers join in `services/index.ts`.
 */
export interface HostFeature {
  /** The heading of its group in the panel. */
  title: string
  /** What the host's configuration says for it. */
  configuration?(memo: MemoAddress, person: Person): Record<string, unknown>
  /** Its buttons there. `send` reaches everybody's page. */
  buttons?(memo: MemoAddress, send: Send): readonly PanelButton[]
  /** Its buttons in the host's toolbar. */
  toolbar?: readonly ToolbarButton[]
  /** What the host does when a person's page sends an event or asks for something. `send` reaches that page. */
  answers?(person: Person, memo: MemoAddress, send: Send): Answers
}

/** Sends a host command, the way the chosen host does. "editor.config" changes fields of the configuration. */
export type Send = (command: string, payload?: unknown) => void

export interface ToolbarButton {
  /** The text key of its name. */
  text: TextKey
  icon: LucideIcon
  command: string
  payload?: object
  /** What the selection report calls it: on the web, and where that differs, in the native app. */
  state?: readonly [web: keyof ContainerSelection, app?: string]
  isPossible?(selection: EditorSelectionPayload): boolean
}
