import { publishBridge } from './bridgeObject.ts'
import { createMessageCore } from './messageCore.ts'
import { NAVIGATION_COMMANDS, REQUEST_COMMANDS, serviceCommands, UI_COMMANDS } from './serviceCommands.ts'

// Runs in the page's head, ahead of the page's own scripts, and defines the global object `vesk`.
const core = createMessageCore()
publishBridge(core, {
  sendMessage: core.sendMessage,
  sendResponse: core.sendResponse,
  onMessage: core.onMessage,
  ...serviceCommands(core, REQUEST_COMMANDS),
  ...serviceCommands(core, UI_COMMANDS),
  ...serviceCommands(core, NAVIGATION_COMMANDS),
})
