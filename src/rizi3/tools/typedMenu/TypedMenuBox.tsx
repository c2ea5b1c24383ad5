import type { Editor } from '@tiptap/core'
import { type ReactNode, useEffect, useId, useMemo, useRef } from 'react'
import { caretRect, editorAnchor, followEditor } from '../../editing/view/editorAnchor.ts'
import { FloatingBox } from '../../ui/overlays/FloatingBox.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import boxStyles from './typedMenu.css?inline'
import type { TypedMenu } from './typedMenu.ts'

addStyles(boxStyles)

interface TypedMenuBoxProps {
  editor: Editor
  menu: Pick<TypedMenu<never>, 'rangeIn'>
  label: string
  className: string
  /** Stays below the list when it scrolls. */
  footer?: ReactNode
  children: ReactNode
}

/** The box of a typed menu, below the sign that opened it. */
export function TypedMenuBox({ editor, menu, label, className, footer, children }: TypedMenuBoxProps) {
  const anchor = useMemo(
    () =>
      editorAnchor(editor, () =>
        caretRect(editor, menu.rangeIn(editor)?.from ?? editor.state.selection.from),
      ),
    [editor, menu],
  )
  const subscribe = useMemo(() => followEditor(editor), [editor])
  return (
    <FloatingBox
      anchor={anchor}
      subscribe={subscribe}
      className={`richkit-panel memo-typed-menu ${className}`}
    >
      <TypedMenuList editor={editor} label={label}>
        {children}
      </TypedMenuList>
      {footer}
    </FloatingBox>
  )
}

/** A component of its own: the box has no content yet when it is first rendered. */
function TypedMenuList({
  editor,
  label,
  children,
}: Pick<TypedMenuBoxProps, 'editor' | 'label' | 'children'>) {
  const list = useRef<HTMLDivElement>(null)
  const id = useId()
  // The focus stays in the text: screen readers are told there which entry is active.
  useEffect(() => {
    const { dom } = editor.view
    for (const option of list.current!.querySelectorAll('[role="option"]')) {
      if (option.getAttribute('aria-selected') === 'true') option.id = id
      else option.removeAttribute('id')
    }
    dom.setAttribute('aria-activedescendant', id)
    return () => dom.removeAttribute('aria-activedescendant')
  })
  return (
    <div ref={list} role="listbox" aria-label={label} className="memo-typed-menu__list">
      {children}
    </div>
  )
}
