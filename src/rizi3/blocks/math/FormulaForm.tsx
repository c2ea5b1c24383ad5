import { type FormEvent, useState } from 'react'
import { type TextKey, useTranslate } from '../../shell/i18n.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { Popover } from '../../ui/overlays/Popover.tsx'
import { formulasIn, useFormulaEditor } from './formulaEditing.ts'

const REFUSED = /<script|<iframe|javascript:/i

/** The form below a formula, while it is edited on a desktop host. */
export default function FormulaForm() {
  const translate = useTranslate()
  const formula = useFormulaEditor(state => state.formula)!
  const [text, setText] = useState(formula.text)
  const [error, setError] = useState<TextKey | null>(null)
  const close = () => useFormulaEditor.setState({ formula: null })

  function submit(event: FormEvent) {
    event.preventDefault()
    if (!text.trim()) return setError('editor.katex.formula.required')
    if (REFUSED.test(text)) return setError('common.not.allowed.label')
    const { editor, id, type, anchor } = formula
    if (!editor.isDestroyed && !editor.isEditable) return setError('memo.readonly.now')
    const formulas = editor.isDestroyed ? [] : formulasIn(editor.state.doc, type)
    const found =
      formulas.find(({ position }) => editor.view.nodeDOM(position) === anchor) ??
      formulas.find(({ node }) => id && node.attrs.id === id)
    if (found) editor.view.dispatch(editor.state.tr.setNodeAttribute(found.position, 'text', text.trim()))
    close()
    if (!editor.isDestroyed) editor.commands.focus()
  }

  return (
    <Popover
      open
      onOpenChange={open => {
        if (!open) close()
      }}
      anchor={formula.anchor}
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
            if (event.key === 'Enter' && (event.metaKey || event.ctrlKey)) submit(event)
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
