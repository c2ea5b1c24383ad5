/** A new id, unique everywhere: its time in seconds and 64 random bits, as 24 hex digits. */
export function generateObjectId(): string {
  const seconds = Math.floor(Date.now() / 1000)
  const random = crypto.getRandomValues(new Uint8Array(8))
  return [seconds, ...random].map(number => number.toString(16).padStart(2, '0')).join('')
}
