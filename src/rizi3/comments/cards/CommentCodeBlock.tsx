import type { Node } from '@tiptap/pm/model'
import { Check, Copy } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { LANGUAGES, languageOf } from '../../blocks/code/languages.ts'
import { copyTextToClipboard } from '../../editing/content/copyTextToClipboard.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { retryImport } from '../../shell/retryImport.ts'
import { IconButton } from '../../ui/controls/IconButton.tsx'

type Highlighter = typeof import('../../blocks/code/highlighter.ts')['highlighter']
type Tree = ReturnType<Highlighter['highlight']>['children']

const COPIED_FOR = 2000

/** Code in a comment, with its language and a button that copies it. */
export function CommentCodeBlock({ node }: { node: Node }) {
  const translate = useTranslate()
  const code = node.textContent
  const stored = node.attrs.language
  // A stored comment may hold the word "null" for none.
  const language = languageOf(stored === 'null' ? undefined : stored)
  const [copies, setCopies] = useState(0)
  useEffect(() => {
    if (!copies) return
    const timer = setTimeout(() => setCopies(0), COPIED_FOR)
    return () => clearTimeout(timer)
  }, [copies])

  async function copy() {
    if (code && (await copyTextToClipboard(code))) setCopies(count => count + 1)
  }

  return (
    <div className="memo-comment-code">
      <div className="code-block-header">
        <span>{LANGUAGES[language] ?? language}</span>
        <IconButton
          icon={copies ? Check : Copy}
          label={translate(copies ? 'common.copied.label' : 'memo.code.copy')}
          data-size="small"
          onClick={copy}
        />
      </div>
      <pre>
        <code className="hljs">{useHighlighted(code, language)}</code>
      </pre>
    </div>
  )
}

/** The code in its colours, once the highlighter has loaded. */
function useHighlighted(code: string, language: string): ReactNode {
  const [highlighter, setHighlighter] = useState<Highlighter>()
  const isPlain = language === 'plaintext'
  useEffect(() => {
    if (isPlain) return
    retryImport(() => import('../../blocks/code/highlighter.ts')).then(
      loaded => setHighlighter(() => loaded.highlighter),
      error => console.warn('[CommentPreview]', error),
    )
  }, [isPlain])
  if (isPlain || !highlighter?.registered(language)) return code
  return draw(highlighter.highlight(language, code).children)
}

const draw = (tree: Tree): ReactNode[] =>
  tree.map((node, at) => {
    if (node.type !== 'element') return node.type === 'text' ? node.value : null
    const classes = (node.properties.className ?? []) as string[]
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a code have no other identity
      <span key={at} className={classes.join(' ')}>
        {draw(node.children as Tree)}
      </span>
    )
  })
