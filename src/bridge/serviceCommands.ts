import type { MessageCore } from './messageCore.ts'
import type { ServiceCommand } from './messages.ts'

/** What the native app does for every page, by the numbers that it knows. */
export const REQUEST_COMMANDS = {
  getUserToken: 1005,
  getUserInfo: 1001,
  getSystemInfo: 1000,
  getSettings: 1002,
  formatDate: 1004,
  request: 1100,
}
export const UI_COMMANDS = {
  showLoading: 1200,
  hideLoading: 1201,
  showToast: 1202,
  setNavigationBarTitle: 1203,
  showPrompt: 1204,
}
export const NAVIGATION_COMMANDS = { navigateTo: 1300, navigateBack: 1301, openNativePage: 1302 }

/** One function for each command. */
export function serviceCommands<Name extends string>(
  core: MessageCore,
  commands: Readonly<Record<Name, number>>,
): Record<Name, ServiceCommand> {
  const functions = Object.entries<number>(commands).map(([name, cmdId]): [string, ServiceCommand] => [
    name,
    (params = {}) => core.sendMessage({ cmdId, params }),
  ])
  return Object.fromEntries(functions) as Record<Name, ServiceCommand>
}
