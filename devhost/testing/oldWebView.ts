/**
 * Takes away what Safari 15.4, the oldest web view of the app, lacks. Give it to `addInitScript`: it also reaches the
 * workers that a page makes from its own text.
 */
export function beOldWebView() {
  function remove() {
    const missing: [object | undefined, string][] = [
      [Array.prototype, 'toSorted toReversed toSpliced with'],
      [Array, 'fromAsync'],
      [Object.getPrototypeOf(Int8Array.prototype), 'toSorted toReversed with'],
      [Uint8Array, 'fromBase64 fromHex'],
      [Uint8Array.prototype, 'toBase64 toHex setFromBase64 setFromHex'],
      [ArrayBuffer.prototype, 'transfer transferToFixedLength resize'],
      [Promise, 'withResolvers try'],
      [Object, 'groupBy'],
      [Map, 'groupBy'],
      [Map.prototype, 'getOrInsert getOrInsertComputed'],
      [
        Set.prototype,
        'union intersection difference symmetricDifference isSubsetOf isSupersetOf isDisjointFrom',
      ],
      [
        Object.getPrototypeOf(Object.getPrototypeOf([].values())),
        'map filter take drop flatMap reduce toArray forEach some every find',
      ],
      [String.prototype, 'isWellFormed toWellFormed'],
      [URL, 'canParse parse'],
      [AbortSignal, 'any timeout'],
      [RegExp, 'escape'],
      [Math, 'sumPrecise f16round'],
      [globalThis, 'Iterator requestIdleCallback cancelIdleCallback OffscreenCanvas scheduler'],
      [globalThis.Element?.prototype, 'role checkVisibility setHTMLUnsafe getHTML'],
      [globalThis.HTMLElement?.prototype, 'popover showPopover'],
    ]
    for (const [owner, names] of missing)
      for (const name of names.split(' ')) if (owner) delete (owner as Record<string, unknown>)[name]
    const refuseLookBehind = (pattern: string | RegExp) => {
      if (/\(\?<[=!]/.test(String(pattern))) throw new SyntaxError('invalid group specifier name')
    }
    globalThis.RegExp = new Proxy(RegExp, {
      apply(target, self, values) {
        refuseLookBehind(values[0])
        return Reflect.apply(target, self, values)
      },
      construct(target, values, made) {
        refuseLookBehind(values[0])
        return Reflect.construct(target, values, made)
      },
    })
  }
  remove()
  const { Blob: Real } = globalThis
  globalThis.Blob = class extends Real {
    constructor(parts: BlobPart[] = [], options?: BlobPropertyBag) {
      super(options?.type?.includes('javascript') ? [`(${remove})();`, ...parts] : parts, options)
    }
  }
}
