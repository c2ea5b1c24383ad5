/** How many bytes fit into one call as arguments. */
const PIECE = 0x8000

export function bytesToBase64(bytes: Uint8Array): string {
  // Many times faster, but newer than the oldest web views.
  const { toBase64 } = bytes as { toBase64?(): string }
  if (toBase64) return toBase64.call(bytes)
  let binary = ''
  for (let start = 0; start < bytes.length; start += PIECE) {
    // Spreading the bytes takes three times as long.
    binary += String.fromCharCode.apply(null, bytes.subarray(start, start + PIECE) as never)
  }
  return btoa(binary)
}

/** Throws when the text is not Base64. */
export function base64ToBytes(text: string): Uint8Array<ArrayBuffer> {
  const binary = atob(text)
  const bytes = new Uint8Array(binary.length)
  for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index)
  return bytes
}
