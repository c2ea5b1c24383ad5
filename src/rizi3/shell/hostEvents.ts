/**
 * What the editor and its host say to each other, by event name. Each area adds its own events in its own folder:
 *
 *     declare module '../shell/hostEvents' {
 *       interface ToHost { 'editor.comment.count': { count: number } }
 *     }
 */

/** Events that the editor sends: name and payload. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by each area
export interface ToHost {}

/** Events and commands that reach the editor: name and payload. */
export interface ToPage {
  'toolbar.command.block': ToolbarCommand
  'toolbar.command.atomic': ToolbarCommand
}

/** Questions that the editor asks the host and whose answer it awaits. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by each area
export interface Asked {}

/** One button of the host's toolbar or menus. Many share an event, so the command's own id comes with it. */
export interface ToolbarCommand {
  commandId: string
  payload: Record<string, unknown>
  /** "host" when the editor sent the command to itself in the host's name. */
  invokeSource?: string
}
