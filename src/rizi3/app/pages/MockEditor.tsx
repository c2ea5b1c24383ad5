import { translate } from '../../shell/i18n.ts'

/** Stands where a memo will be: the host has shown the editor before it knows which one. */
export function EmptyEditor() {
  return (
    <div className="simple-editor-wrapper">
      <section className="simple-editor-content" aria-label={translate('memo.editor.main.content.hint')} />
    </div>
  )
}
