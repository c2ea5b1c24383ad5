/** Runs tasks one after another in the order in which they were asked for. A failure reaches only its own caller. */
export function createSerialQueue() {
  let last: Promise<unknown> = Promise.resolve()
  return {
    run<Result>(task: () => Promise<Result>): Promise<Result> {
      const result = last.then(task)
      last = result.catch(() => {})
      return result
    },
    /** Resolves when everything asked for until now is over. */
    idle: async (): Promise<void> => void (await last),
  }
}
