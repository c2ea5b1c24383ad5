import { AttributePool } from '../../../src/memo2/changeset/attributePool.ts'
import { prepareForWire } from '../../../src/memo2/changeset/wire.ts'
import { deltaToChangeset } from '../../../src/memo2/conversion/deltaToChangeset.ts'
import { oldMemos } from '../../content/oldMemos.ts'
import type { MemoData } from './app.ts'

/** A memo as the server has it, ready for the page; with an older revision, for a comparison with that. */
export async function fetchMemo(id: string, older?: number): Promise<MemoData> {
  await fillNewMemo(id)
  const address = `/old-memos/${encodeURIComponent(id)}`
  const padVo = await (await fetch(older === undefined ? address : `${address}?older=${older}`)).json()
  return { id, padId: padVo.padId, title: id, version: 2, NoteCType: 'edit', padVo }
}

/** The first to open one of the examples writes it. */
async function fillNewMemo(id: string) {
  const { headRev } = await (await fetch(`/old-memos/${encodeURIComponent(id)}`)).json()
  const content = oldMemos[id]
  if (headRev > 0 || !content) return
  const pool = new AttributePool()
  const { changeset } = deltaToChangeset(1, 1 + content.length(), content, content, pool)
  const userChange = { ...prepareForWire(changeset, pool), baseRev: 0, uniqueId: 'example' }
  await fetch('/old-memos/save', { method: 'POST', body: JSON.stringify({ id, userChange }) })
}
