import type { Construct, Effects, Point } from 'micromark-util-types'

/** A micromark construct under a new name that only begins where it may. The construct itself must be disabled. */
export function beginningWhere(
  construct: Construct,
  name: string,
  mayBegin: (place: Point) => boolean,
): Construct {
  const { continuation } = construct
  const limited: Construct = {
    ...construct,
    name,
    tokenize(effects, ok, nok) {
      return mayBegin(this.now()) ? construct.tokenize.call(this, effects, ok, nok) : nok
    },
    continuation: continuation && {
      tokenize(effects, ok, nok) {
        // The next item or line is read as the first one was.
        const attempt: Effects['attempt'] = (each, ...states) =>
          effects.attempt(each === construct ? limited : each, ...states)
        return continuation.tokenize.call(this, { ...effects, attempt }, ok, nok)
      },
    },
  }
  return limited
}
