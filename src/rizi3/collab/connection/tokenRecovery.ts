import { tokenRefresh } from '../../shell/services/tokenRefresh.ts'
import { reportWsMessage } from './connectionReports.ts'

/** How often in a row a refused token is replaced, and how long the second replacement waits; each later one doubles it. */
const MOST_REPLACEMENTS = 4
const PAUSE = 1000

/** Replaces access tokens that the server refuses, and leaves a server alone that refuses them all. */
export class TokenRecovery {
  private replacements = 0

  /** To be called when a token was accepted, or something else may have changed for the better. */
  reset() {
    this.replacements = 0
  }

  /** A token other than the refused one. Null when the person has to log in again. */
  async replace(refused: string, localId: string): Promise<string | null> {
    const earlier = this.replacements++
    if (earlier >= MOST_REPLACEMENTS) return null
    if (earlier) await new Promise(over => setTimeout(over, PAUSE * 2 ** (earlier - 1)))
    let token = await requestTokenUpdate(localId, false)
    // The host answered from what it had.
    if (token === refused) token = await requestTokenUpdate(localId, true)
    return token === refused ? null : token
  }
}

function requestTokenUpdate(localId: string, forceRefresh: boolean): Promise<string | null> {
  return tokenRefresh({
    joinInFlight: true,
    forceRefresh,
    onError: error =>
      reportWsMessage(
        { kind: 'ws-token-refresh-failed', localId, extra: { detail: String(error) } },
        'WS token refresh failed',
      ),
  })
}
