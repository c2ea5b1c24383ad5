/** Fewer steps that still fail in the same way, as many as can be found in two minutes. */
export async function shorten<Step>(
  steps: readonly Step[],
  failureOf: (steps: readonly Step[]) => Promise<string | undefined>,
): Promise<readonly Step[]> {
  const failure = await failureOf(steps)
  const end = performance.now() + 120_000
  for (let size = Math.ceil(steps.length / 2); size >= 1; size = size > 1 ? Math.ceil(size / 2) : 0) {
    for (let at = 0; at < steps.length && performance.now() < end; ) {
      const fewer = steps.toSpliced(at, size)
      if ((await failureOf(fewer)) === failure) steps = fewer
      else at += size
    }
  }
  return steps
}
