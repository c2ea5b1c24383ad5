/*
 * Builds the editor page's bridge once and keeps it, with the config it was built from, in module
 * variables. The core from `pageCore` and a new `IframeBridge` supply the functions, which go out
 * both on the published page object and in the SDK that `getInstance` returns, there flat as well
 * as grouped. `destroy` ends only the iframe part; the next `getInstance` builds and publishes
 * again.
 */
import { pageCore, publishBridge } from './bridgeObject.ts'
import { IframeBridge, type IframeOptions } from './iframeBridge.ts'
import type { MessageCore } from './messageCore.ts'
import type { BridgeHooks, NativeCallbacks, PageBridge, ServiceCommand } from './messages.ts'
import { NAVIGATION_COMMANDS, REQUEST_COMMANDS, serviceCommands, UI_COMMANDS } from './serviceCommands.ts'

export interface BridgeConfig {
  iframe?: Partial<IframeOptions>
}

interface SessionChoice extends NativeCallbacks {
  selectedSessionIds: string[]
}

/** The global object `vesk` on the document editor's page. */
export interface EditorBridge extends PageBridge {
  setNavBarColor: ServiceCommand
  selectSession(options: SessionChoice): void
  setupIframe: IframeBridge['setOptions']
  postMessageToParent: IframeBridge['postMessageToParent']
  onParentMessage: IframeBridge['onParentMessage']
  autoResize: IframeBridge['autoResize']
}

/** Everything that the editor's bridge object does, and the modules that do it. */
export interface BridgeSdk extends Omit<EditorBridge, keyof BridgeHooks> {
  readonly utils: MessageCore
  readonly requestModule: Pick<EditorBridge, 'sendMessage' | keyof typeof REQUEST_COMMANDS>
  readonly ui: Pick<EditorBridge, keyof typeof UI_COMMANDS | 'setNavBarColor' | 'selectSession'>
  readonly navigation: Pick<EditorBridge, keyof typeof NAVIGATION_COMMANDS>
  readonly iframe: IframeBridge
  getDeviceInfo: MessageCore['getDeviceInfo']
  setConfig(config: BridgeConfig): void
  /** Ends the traffic with the parent window. The global object stays. */
  destroy(): void
}

let instance: BridgeSdk | undefined
let usedConfig: BridgeConfig | undefined

/** The one bridge of the document editor's page. */
export const OrvikBridge = {
  /** Makes the bridge on the first call and puts it into the place of the page's first `vesk`. */
  getInstance(config?: BridgeConfig): BridgeSdk {
    if (!instance) {
      usedConfig = config ?? {}
      instance = createBridgeSdk(usedConfig)
      const time = new Date().toISOString()
      console.log('OrvikBridge singleton instance created', { hasConfig: Boolean(config), time })
    } else if (config) {
      console.warn('OrvikBridge instance already exists. Config parameter will be ignored.', {
        existing: usedConfig,
        attempted: config,
      })
    }
    return instance
  },

  isInitialized: (): boolean => instance !== undefined,
  getConfig: (): BridgeConfig | undefined => usedConfig,

  reset(config?: BridgeConfig): BridgeSdk {
    if (forgetInstance()) console.log('OrvikBridge singleton instance destroyed')
    // The earlier config is already forgotten here: `reset()` without an argument builds with
    // `{}`, so the iframe defaults apply again.
    return OrvikBridge.getInstance(config)
  },

  destroy(): void {
    if (forgetInstance()) console.log('OrvikBridge singleton instance destroyed and cleaned up')
  },
}

function forgetInstance(): boolean {
  const existed = instance !== undefined
  // Has to come before the reference is dropped: it takes the old `IframeBridge`'s listeners off
  // the window and stops its timer and observer. Otherwise the old one would go on reporting
  // heights beside its successor.
  instance?.destroy()
  instance = undefined
  usedConfig = undefined
  return existed
}

function createBridgeSdk(config: BridgeConfig): BridgeSdk {
  const utils = pageCore()
  const { sendMessage, sendResponse, onMessage } = utils
  const requests = serviceCommands(utils, REQUEST_COMMANDS)
  const { showPrompt, ...notices } = serviceCommands(utils, UI_COMMANDS)
  const ui = {
    ...notices,
    ...serviceCommands(utils, { setNavBarColor: 1206 }),
    showPrompt,
    selectSession({ selectedSessionIds, ...callbacks }: SessionChoice) {
      // Only the ids cross to the app. The callbacks stand beside `params`, where the core looks
      // first.
      sendMessage({ cmdId: 1207, params: { selectedSessionIds }, ...callbacks })
    },
  }
  const navigation = serviceCommands(utils, NAVIGATION_COMMANDS)
  const iframe = new IframeBridge(config.iframe)

  // The iframe functions can be passed on bare because they are arrow fields, bound to their
  // `IframeBridge`. Its `destroy` is a plain method and needs the wrapper further down.
  const functions = {
    sendMessage,
    sendResponse,
    onMessage,
    ...requests,
    ...ui,
    ...navigation,
    setupIframe: iframe.setOptions,
    postMessageToParent: iframe.postMessageToParent,
    onParentMessage: iframe.onParentMessage,
    autoResize: iframe.autoResize,
  }
  publishBridge(utils, { ...functions })
  // The native app may deliver its messages to either.
  window.onMessage = onMessage

  return {
    ...functions,
    utils,
    requestModule: { sendMessage, ...requests },
    ui,
    navigation,
    iframe,
    getDeviceInfo: utils.getDeviceInfo,
    // The merge is shallow. `{ iframe: { resizeConfig: { minHeight: 200 } } }` replaces the whole
    // `resizeConfig`, so the default padding falls from 10 to 0, the threshold rises from 5 to 20
    // and the delay from 150 to 300 ms.
    setConfig: ({ iframe: options = {} }) => iframe.setOptions(options),
    destroy: () => iframe.destroy(),
  }
}

declare global {
  interface Window {
    onMessage?: MessageCore['onMessage']
  }
}
