/** The device has no room left for what should be stored. */
export class GridQuotaExceededError extends Error {
  constructor(cause: unknown) {
    super('The storage of this device is full', { cause })
    this.name = 'GridQuotaExceededError'
  }
}
