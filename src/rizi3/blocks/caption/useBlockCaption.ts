import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type RefObject, useEffect, useRef } from 'react'
import { type BlockCaption, createBlockCaption } from './blockCaption.ts'

/** The caption of a card that is a component. The answer is the `ref` of the element that holds its text field. */
export function useBlockCaption(
  editor: Editor,
  getPos: () => number | undefined,
  node: Node,
  card: RefObject<HTMLElement | null>,
): RefObject<HTMLDivElement | null> {
  const host = useRef<HTMLDivElement>(null)
  const caption = useRef<BlockCaption>(undefined)
  const position = useRef(getPos)
  position.current = getPos
  useEffect(() => {
    const created = createBlockCaption({
      editor,
      getPos: () => position.current(),
      host: host.current!,
      card: card.current!,
    })
    caption.current = created
    return created.destroy
  }, [editor, card])
  useEffect(() => caption.current!.sync(node), [node])
  return host
}
