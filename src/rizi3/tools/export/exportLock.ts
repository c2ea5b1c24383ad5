let last: Promise<void> = Promise.resolve()

/** Waits until no other export uses the export page. Returns what gives it free. */
export async function acquireExportLock(): Promise<() => void> {
  const previous = last
  let release = () => {}
  last = new Promise(resolve => {
    release = resolve
  })
  await previous
  return release
}
