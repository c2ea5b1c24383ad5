/** Runs at once, then at most once in `pause` ms. What is asked for in between runs when the pause ends. */
export function throttle(run: () => void, pause: number): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isDue = false

  function throttled() {
    if (timer) {
      isDue = true
      return
    }
    timer = setTimeout(() => {
      timer = undefined
      if (!isDue) return
      isDue = false
      throttled()
    }, pause)
    run()
  }
  return throttled
}
