/** A map that forgets what hasn't been used for longest once it holds more than `limit` entries. */
export class NewestEntries<Value> {
  private readonly entries = new Map<string, Value>()

  constructor(private readonly limit: number) {}

  get(key: string): Value | undefined {
    const value = this.entries.get(key)
    if (value !== undefined) this.set(key, value)
    return value
  }

  set(key: string, value: Value) {
    this.entries.delete(key)
    this.entries.set(key, value)
    const [oldest] = this.entries.keys()
    if (this.entries.size > this.limit) this.entries.delete(oldest)
  }
}
