/**
 * Holds a named lock of this origin until the returned function is called, or the page is gone. Null when it must be
 * free at once and isn't. Browsers without named locks have no other tab to fear for long: there it always succeeds.
 */
export async function holdLock(name: string, options: LockOptions = {}): Promise<(() => void) | null> {
  const { locks } = navigator
  if (!locks) return () => {}
  return new Promise((resolve, reject) => {
    locks
      .request(name, options, lock => {
        if (!lock) return resolve(null)
        return new Promise<void>(release => resolve(() => release()))
      })
      .catch(reject)
  })
}

/** Held by whoever records, and then by whoever uploads. */
export const recordingLock = (dir: string) => `orvik-memo-recording:${dir}`

/** Shared by everybody who plays a recording: whoever gets it alone may delete it. */
export const playbackLock = (dir: string) => `orvik-memo-recording-play:${dir}`
