import type { Node } from '@tiptap/pm/model'
import { useLayoutEffect, useRef } from 'react'
import { retryImport } from '../../shell/retryImport.ts'

/** A formula in a comment. Its source stands there until it can be typeset. */
export function CommentFormula({ node }: { node: Node }) {
  const isBlock = node.type.name === 'katexBlock'
  const source = String(node.attrs.text ?? '').trim()
  const formula = useRef<HTMLSpanElement>(null)
  useLayoutEffect(() => {
    const element = formula.current!
    element.textContent = source
    let isOver = false
    if (source)
      retryImport(() => import('../../blocks/math/typeset.ts')).then(
        ({ typesetFormula }) => {
          if (!isOver) element.innerHTML = typesetFormula(source, isBlock)
        },
        error => console.warn('[CommentPreview]', error),
      )
    return () => {
      isOver = true
    }
  }, [source, isBlock])
  if (!isBlock) return <span ref={formula} data-type="katex" />
  return (
    <div data-type="katexBlock" className="memo-comment-formula">
      <span ref={formula} data-katex-block-scroll="" />
    </div>
  )
}
