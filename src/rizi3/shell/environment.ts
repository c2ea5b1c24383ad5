import { Platform } from './platform.ts'

type Env = 'DEV' | 'TEST' | 'UAT' | 'PROD'

const PRODUCT_DOMAIN = 'orvik.com'

const ENV_PREFIXES: readonly [prefix: string, env: Env][] = [
  ['dev-', 'DEV'],
  ['test-', 'TEST'],
  ['uat-', 'UAT'],
]

/** The environment that served the page, by the name of its host. */
export function detectEnv(hostName = globalThis.location?.hostname ?? ''): Env {
  const host = hostName.toLowerCase()
  if (host === 'localhost' || host === '127.0.0.1') return 'DEV'
  const found = ENV_PREFIXES.find(([prefix]) => host.startsWith(prefix) && host.includes(PRODUCT_DOMAIN))
  return found?.[1] ?? 'PROD'
}

/** Whether the page may be steered by parameters for developers. */
export function isDevelopment(): boolean {
  return import.meta.env.DEV || detectEnv() === 'DEV'
}

/** Where and as what the page runs, for the log. */
export function getPlatformSnapshot() {
  const isApp = Platform.isApp()
  const isEmbedded = Platform.isEmbedded()
  const env = detectEnv()
  return {
    platform: isEmbedded ? 'EMBEDDED' : isApp ? 'APP' : 'WEB',
    isApp,
    isWeb: !isApp && !isEmbedded,
    isEmbedded,
    hasJsBridge: window.vesk !== undefined,
    isAndroid: Platform.isAndroid(),
    isIOS: Platform.isIOS(),
    userAgent: navigator.userAgent,
    env,
    isDev: isDevelopment(),
    isTest: env === 'TEST',
    isUat: env === 'UAT',
    isProd: env === 'PROD',
    isDistPackage: location.protocol === 'file:',
    currentUrl: location.href,
    version: import.meta.env.VITE_VERSION,
    buildTime: import.meta.env.VITE_BUILD_TIME,
  }
}
