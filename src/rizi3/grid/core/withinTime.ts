const ANSWER_TIMEOUT_MS = 60_000

/** Takes an answer of the server that doesn't come within a minute for lost: everything that waits for it is asked again. */
export function withinTime<Answer>(answer: Promise<Answer>): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('no response')), ANSWER_TIMEOUT_MS)
    answer.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
