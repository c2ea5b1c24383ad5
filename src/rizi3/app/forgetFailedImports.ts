interface Loader {
  import(...request: unknown[]): Promise<unknown>
  /** By address, `n` is what a module exports, and `C` is the same once the module has run. */
  [registry: symbol]: Record<string, { n: object; C?: unknown }>
}

/**
 * Lets a failed import() be repeated, as browsers do. SystemJS, which loads the chunks of the built editor, keeps the
 * failure until a reload. Reads its private registry: check when upgrading @vitejs/plugin-legacy.
 */
export function forgetFailedImports() {
  const { System } = window as { System?: Loader }
  if (!System) return
  const registry = System[Object.getOwnPropertySymbols(System)[0]]
  const load = System.import
  let running = 0
  System.import = async (...request) => {
    running++
    try {
      return await load.apply(System, request)
    } finally {
      running--
      // What hasn't run by now never will: it, or something that it imports, couldn't be loaded.
      if (!running)
        for (const [address, { n, C }] of Object.entries(registry)) if (C !== n) delete registry[address]
    }
  }
}
