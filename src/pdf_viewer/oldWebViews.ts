/// <reference lib="es2024.promise" />
/// <reference lib="es2024.arraybuffer" />
// Safari has these since 17.4 and Chromium since 119, and the PDF library calls them, in the page and in its worker.

Promise.withResolvers ??= function withResolvers<Value>(this: PromiseConstructor) {
  let resolve!: (value: Value | PromiseLike<Value>) => void
  let reject!: (reason?: unknown) => void
  const promise = new this<Value>((resolved, rejected) => {
    resolve = resolved
    reject = rejected
  })
  return { promise, resolve, reject }
}

/** Copies, where the original moves: the old buffer stays usable. */
ArrayBuffer.prototype.transferToFixedLength ??= function transferToFixedLength(
  this: ArrayBuffer,
  length = this.byteLength,
) {
  const copy = new Uint8Array(length)
  copy.set(new Uint8Array(this, 0, Math.min(length, this.byteLength)))
  return copy.buffer
}
