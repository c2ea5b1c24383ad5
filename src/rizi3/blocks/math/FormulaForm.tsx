import type { EditorEvents } from '@tiptap/core'
import { type FormEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { mergeWords } from '../../../common/mergeText.ts'
import { randomId } from '../../../common/randomId.ts'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { beforeLeaving } from '../../editing/focus/beforeLeaving.ts'
import { placeCaretBehind } from '../../editing/keyboard/gapCursor.ts'
import { editorAnchor } from '../../editing/view/editorAnchor.ts'
import { comesFromSharedDocument } from '../../editing/yjs/repairDocument.ts'
import { type TextKey, useTranslate } from '../../shell/i18n.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { Popover } from '../../ui/overlays/Popover.tsx'
import { type EditedFormula, formulasIn, useFormulaEditor } from './formulaEditing.ts'

const ENTER = 13

const REFUSED = /<script|<iframe|javascript:/i

/** The form below a formula, while it is edited on a desktop host. */
export default function FormulaForm() {
  const translate = useTranslate()
  const formula = useFormulaEditor(state => state.formula)!
  const [text, setText] = useState(formula.text)
  const [error, setError] = useState<TextKey | null>(null)
  const isCancelled = useRef(false)
  const anchor = useMemo(() => {
    const { editor } = formula
    return editorAnchor(editor, () => {
      const found = find(formula)
      const element = found && editor.view.nodeDOM(found.position)
      return (element instanceof Element ? element : formula.anchor).getBoundingClientRect()
    })
  }, [formula])

  // Not before the form takes the keys: Backspace would delete a selected formula.
  useLayoutEffect(() => {
    const found = find(formula)
    if (found) formula.editor.commands.setNodeSelection(found.position)
  }, [formula])

  const problemOf = (source: string): TextKey | null => {
    if (!source.trim()) return 'editor.katex.formula.required'
    if (REFUSED.test(source)) return 'common.not.allowed.label'
    const { editor } = formula
    return editor.isDestroyed || editor.isEditable || source === formula.text ? null : 'memo.readonly.now'
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    const problem = problemOf(text)
    if (problem) return setError(problem)
    close(text)
    if (!formula.editor.isDestroyed) formula.editor.commands.focus()
  }

  /** Escape leaves the formula as it was. A press elsewhere keeps what was written. */
  function close(source = formula.text) {
    useFormulaEditor.setState({ formula: null })
    const { editor, type } = formula
    if (editor.isDestroyed || !source || !editor.isEditable) return
    const isChanged = source !== formula.text
    const text = source.trim()
    const found = find(formula)
    if (!found) {
      // A colleague has deleted the formula. It was selected, so that the caret is in its place.
      if (isChanged) editor.commands.command(insertBehindSelection({ type, attrs: { text, id: randomId() } }))
      return
    }
    const { tr: transaction } = editor.state
    if (isChanged) {
      const merged = mergeWords(formula.text, text, found.node.attrs.text)
      transaction.setNodeAttribute(found.position, 'text', merged)
    }
    if (transaction.selection.from === found.position) placeCaretBehind(transaction, found.position)
    editor.view.dispatch(transaction)
  }

  function leave() {
    const problem = isCancelled.current ? null : problemOf(text)
    if (problem === 'memo.readonly.now') setError(problem)
    else close(isCancelled.current || problem ? undefined : text)
  }
  const latest = useRef(leave)
  latest.current = leave
  useEffect(() => beforeLeaving.subscribe(() => latest.current()), [])

  // The app's toolbar is outside the page: no press tells of it, but what it inserts moves the caret.
  useEffect(() => {
    const { editor } = formula
    const followCaret = ({ transaction }: EditorEvents['selectionUpdate']) => {
      const isOpen = useFormulaEditor.getState().formula === formula
      if (isOpen && !comesFromSharedDocument(transaction)) latest.current()
    }
    editor.on('selectionUpdate', followCaret)
    return () => void editor.off('selectionUpdate', followCaret)
  }, [formula])

  return (
    <Popover
      open
      onOpenChange={open => {
        if (!open) leave()
      }}
      anchor={anchor}
      placement={formula.type === 'katexBlock' ? 'bottom' : 'bottom-start'}
      label={translate('msg.type.formula.label')}
    >
      <form className="formula-form" onSubmit={submit}>
        <textarea
          className="richkit-input"
          rows={3}
          value={text}
          placeholder="E = mc^2"
          aria-label={translate('msg.type.formula.label')}
          aria-invalid={error !== null}
          // biome-ignore lint/a11y/noAutofocus: the form opens for writing
          autoFocus
          spellCheck={false}
          onFocus={({ currentTarget }) => currentTarget.setSelectionRange(text.length, text.length)}
          onChange={({ target }) => {
            setText(target.value)
            setError(null)
          }}
          onKeyDown={event => {
            isCancelled.current = event.key === 'Escape'
            // A formula within a line mostly has one line itself.
            const isDone = event.metaKey || event.ctrlKey || (formula.type === 'katex' && !event.shiftKey)
            // Else it accepts a composed word. In WebKit, only the key code tells.
            if (event.key === 'Enter' && event.keyCode === ENTER && isDone) submit(event)
          }}
        />
        {error && (
          <p className="richkit-field-error" role="alert">
            {translate(error)}
          </p>
        )}
        <Button type="submit" data-style="primary">
          {translate('common.done.confirm.label')}
        </Button>
      </form>
    </Popover>
  )
}

/** The formula is known by its id: its element may show another one by now. Only copies share an id. */
function find({ editor, id, type, anchor }: EditedFormula) {
  const formulas = editor.isDestroyed ? [] : formulasIn(editor.state.doc, type)
  const named = formulas.filter(({ node }) => node.attrs.id === id)
  const drawn = named.find(({ position }) => editor.view.nodeDOM(position) === anchor)
  return drawn ?? (id ? named[0] : undefined)
}
