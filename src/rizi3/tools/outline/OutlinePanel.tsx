import type { Editor } from '@tiptap/core'
import { keydownHandler } from '@tiptap/pm/keymap'
import { ChevronRight, TableOfContents } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useMemo, useState } from 'react'
import { showBlock } from '../../editing/view/showBlock.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { keepFocus } from '../../ui/controls/keepFocus.ts'
import { Icon } from '../../ui/Icon.tsx'
import { Popover } from '../../ui/overlays/Popover.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { useLayoutReports } from './measuredLayout.ts'
import panelStyles from './OutlinePanel.css?inline'
import { type OutlineHeading, useOutlineHeadings } from './outlineHeadings.ts'
import { type OutlineLayout, outlineModeForWidth } from './outlineLayout.ts'
import { buildOutlineTree, findOutlineAncestors, flattenOutlineTree } from './outlineTree.ts'

addStyles(panelStyles)

interface OutlinePanelProps {
  editor: Editor
  scroller: RefObject<HTMLElement | null>
  column: RefObject<HTMLElement | null>
  /** What the page has measured for its paddings. */
  layout: OutlineLayout | null
}

/** The headings in the left margin. Where that is too narrow, a button there shows them. */
export default function OutlinePanel({ editor, scroller, column, layout }: OutlinePanelProps) {
  const translate = useTranslate()
  const headings = useOutlineHeadings(editor)
  // The text stays centred: the outline takes what its margin has, and reserves nothing.
  const margin = useMargin(scroller, column)
  const isMeasured = margin !== null
  const mode = headings.length && isMeasured ? outlineModeForWidth(margin) : 'icon'
  useLayoutReports(
    useMemo(() => (layout && isMeasured ? { ...layout, mode } : null), [layout, mode, isMeasured]),
    true,
  )
  const currentId = useCurrentHeading(headings, scroller)

  if (!headings.length || !isMeasured) return null
  const lead = ({ id }: OutlineHeading) => {
    let pos = -1
    editor.state.doc.descendants((node, at) => {
      if (pos < 0 && node.type.name === 'heading' && (node.attrs.id === id || `h-${at}` === id)) pos = at
      return pos < 0 && !node.isTextblock
    })
    if (pos >= 0) showBlock(editor, { pos, blockPos: pos, flash: true }, 'start')
  }
  // The browser passes undo on to the memo by itself, and knows nothing to redo then.
  const redo = ({ nativeEvent }: KeyboardEvent) => {
    const command = () => editor.commands.redo()
    if (keydownHandler({ 'Shift-Mod-z': command, 'Mod-y': command })(editor.view, nativeEvent))
      nativeEvent.preventDefault()
  }
  return (
    <nav
      className="memo-outline"
      aria-label={translate('memo.outline.label')}
      onMouseDown={keepFocus}
      onKeyDown={redo}
    >
      {mode === 'icon' ? (
        <Popover
          label={translate('memo.outline.label')}
          trigger={
            <button
              type="button"
              className="memo-outline__button"
              aria-label={translate('memo.outline.label')}
            >
              <Icon icon={TableOfContents} />
            </button>
          }
        >
          {close => (
            <OutlineRows
              headings={headings}
              currentId={currentId}
              onChoose={heading => {
                close()
                lead(heading)
              }}
            />
          )}
        </Popover>
      ) : (
        <div className="memo-outline__margin" style={{ width: Math.min(margin - 16, 240) }}>
          <OutlineRows headings={headings} currentId={currentId} onChoose={lead} />
        </div>
      )}
    </nav>
  )
}

interface OutlineRowsProps {
  headings: readonly OutlineHeading[]
  currentId: string | undefined
  onChoose(heading: OutlineHeading): void
}

function OutlineRows({ headings, currentId, onChoose }: OutlineRowsProps) {
  const translate = useTranslate()
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set())
  const tree = useMemo(() => buildOutlineTree(headings), [headings])
  const rows = flattenOutlineTree(tree, { has: id => !collapsed.has(id) })
  const around = currentId ? findOutlineAncestors(tree, currentId) : null
  // What stands for the reader's place while its own row is hidden.
  const shownId = around?.find(id => collapsed.has(id)) ?? currentId
  const toggle = (id: string) =>
    setCollapsed(
      before => new Set(before.has(id) ? [...before].filter(each => each !== id) : [...before, id]),
    )

  return (
    <ul className="memo-outline__rows">
      {rows.map(({ node: { heading, children }, depth }) => (
        <li key={heading.id} style={{ paddingInlineStart: depth * 14 }}>
          {children.length > 0 && (
            <button
              type="button"
              className="memo-outline__toggle"
              aria-expanded={!collapsed.has(heading.id)}
              aria-label={translate(collapsed.has(heading.id) ? 'memo.heading.unfold' : 'memo.heading.fold')}
              onClick={() => toggle(heading.id)}
            >
              <Icon icon={ChevronRight} size={14} />
            </button>
          )}
          <button
            type="button"
            className="memo-outline__row"
            aria-current={heading.id === shownId ? 'location' : undefined}
            title={heading.text}
            onClick={() => onChoose(heading)}
          >
            {heading.text}
          </button>
        </li>
      ))}
    </ul>
  )
}

/** The room left of the text column, in px; null until the browser has laid out the page. */
function useMargin(
  scroller: RefObject<HTMLElement | null>,
  column: RefObject<HTMLElement | null>,
): number | null {
  const [margin, setMargin] = useState<number | null>(null)
  useLayoutEffect(() => {
    const [area, text] = [scroller.current, column.current]
    if (!area || !text) return
    const measure = () =>
      setMargin(text.getBoundingClientRect().left - area.getBoundingClientRect().left - 56)
    const observer = new ResizeObserver(measure)
    observer.observe(area)
    // The text moves when comments open beside it.
    observer.observe(text.parentElement!)
    observer.observe(text)
    return () => observer.disconnect()
  }, [scroller, column])
  return margin
}

/** How far below the top of the page a heading counts as reached, in px. */
const READING_LINE = 96

/** The last heading above the reader's place. */
function useCurrentHeading(headings: readonly OutlineHeading[], scroller: RefObject<HTMLElement | null>) {
  const [currentId, setCurrentId] = useState<string>()
  useEffect(() => {
    const area = scroller.current
    if (!area || !headings.length) return
    // Measured once: reading a place at each scroll would have the browser lay out the page.
    const scrolled = area.scrollTop
    const { top } = area.getBoundingClientRect()
    const places = headings.flatMap(heading =>
      heading.top ? [{ id: heading.id, at: heading.top - top + scrolled }] : [],
    )
    const follow = () => {
      const line = area.scrollTop + READING_LINE
      setCurrentId((places.findLast(({ at }) => at <= line) ?? places[0])?.id)
    }
    follow()
    area.addEventListener('scroll', follow, { passive: true })
    return () => area.removeEventListener('scroll', follow)
  }, [headings, scroller])
  return currentId
}
