import { createRef } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { CodeDiagramData } from '../source/sidecar.ts'
import { useDiagramDraft } from './useDiagramDraft.ts'

beforeEach(() => void vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] }))
afterEach(() => void vi.useRealTimers())

test('what is typed while the memo can’t be edited stays, and is saved afterwards', async () => {
  const source = (src: string): CodeDiagramData => ({ src, languageType: 'mermaid', lastEditTime: 1 })
  let shared = source('A')
  let mayEdit = false
  const saveData = (next: CodeDiagramData) => {
    if (mayEdit) shared = next
    return mayEdit
  }
  const element = createRef<HTMLElement>()
  const { result, rerender, act } = await renderHook(() =>
    useDiagramDraft({
      enabled: true,
      element,
      data: shared,
      readData: () => shared,
      saveData,
      persistAttrsSnapshot: () => {},
    }),
  )
  await act(() => result.current.setSource('A mine'))
  await act(() => void vi.advanceTimersByTime(1000))
  shared = source('theirs A')
  await rerender()
  expect(result.current.draft.src).toBe('theirs A mine')
  mayEdit = true
  await act(() => void vi.advanceTimersByTime(1000))
  expect(shared.src).toBe('theirs A mine')
})
