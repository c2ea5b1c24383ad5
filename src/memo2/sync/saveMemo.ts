import type { NativeResult } from '../../bridge/messages.ts'
import { MemoCommand } from '../commands.ts'
import type { MemoNames, SaveAnswer, SaveRequest } from './messages.ts'

interface OpenMemo {
  isMeantBy(names: MemoNames): boolean
  onAnswer(answer: SaveAnswer): void
}

/** Asks the app how the memo is to be saved, and has it carry the change to the server. */
export function requestSaveMemo(body: SaveRequest, memo: OpenMemo): void {
  const complete = ({ code, data }: NativeResult) => {
    if (Number(code) !== 0) return
    // By now the app may speak of the next memo already. The change would be saved there.
    if (memo.isMeantBy({ ...(data as MemoNames) })) saveMemoToServer({ ...(data as object), ...body }, memo)
    else console.warn('The app answered for another memo', data)
  }
  window.vesk?.sendMessage({ cmdId: MemoCommand.SAVE_MEMO, params: { complete } })
}

function saveMemoToServer(body: SaveRequest, memo: OpenMemo) {
  window.vesk?.request({
    url: '/npc/v1/note/auth/save',
    method: 'POST',
    data: body,
    success(result) {
      const answer = ((result.data as { data?: SaveAnswer } | undefined)?.data ?? {}) as SaveAnswer
      console.log('3081--2 -REQUEST_RESPONSE', answer)
      window.vesk.sendResponse({ cmdId: 3081, id: answer.id ?? '', res: { code: 0, data: answer } })
      memo.onAnswer(answer)
    },
    fail: result => console.warn('The memo was not saved', result),
  })
}
