import { useTranslate } from '../../shell/i18n.ts'

/** Stands where a memo will be: the host has shown the editor, and may focus it, before it knows which memo. */
export function MockEditor() {
  const translate = useTranslate()
  return (
    <div id="mock-editor" className="simple-editor-wrapper">
      <div className="simple-editor-content" role="presentation">
        {/* biome-ignore lint/a11y/useSemanticElements: it looks like the memo that takes its place */}
        <div
          className="simple-editor tiptap ProseMirror"
          role="textbox"
          aria-readonly
          aria-label={translate('memo.editor.main.content.hint')}
          tabIndex={0}
          translate="no"
        />
      </div>
    </div>
  )
}
