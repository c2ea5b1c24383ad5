import { type EditorStoreState, useEditorStore } from '../../shell/editorStore.ts'

/** Acts on what is read from the editor store, now and whenever that changes, until the returned function is called. */
export function followStore<Value>(
  read: (state: EditorStoreState) => Value,
  act: (value: Value) => void,
): () => void {
  let last: string | undefined
  const look = (state: EditorStoreState) => {
    const value = read(state)
    const text = JSON.stringify(value) ?? ''
    if (text === last) return
    last = text
    act(value)
  }
  look(useEditorStore.getState())
  return useEditorStore.subscribe(look)
}
