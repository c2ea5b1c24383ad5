import { Extension, type Extensions } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { comesFromSharedDocument } from '../../editing/yjs/repairDocument.ts'

/** Behaviour that only serves those who write. */
const FOR_WRITERS: readonly string[] = [
  'blockDrag',
  'cleanPaste',
  'crossOrgInsertGuard',
  'earlyKeys',
  'extraInputRules',
  'filePaste',
  'gridBlockGuard',
  'jsonPaste',
  'keepStoredMarks',
  'markdownPaste',
  'placeholder',
  'undoSteps',
]

/** Refuses every change of the document that isn't somebody else's. */
const PublicReadOnlyGuard = Extension.create({
  name: 'publicReadOnlyGuard',
  addProseMirrorPlugins: () => [
    new Plugin({
      filterTransaction: transaction => !transaction.docChanged || comesFromSharedDocument(transaction),
    }),
  ],
})

/**
 * The extensions for a reader without an account. All nodes and marks stay: content of a missing type would count as that of
 * a newer version.
 */
export function publicReadOnlyExtensions(extensions: Extensions): Extensions {
  const kept = extensions.filter(({ type, name }) => type !== 'extension' || !FOR_WRITERS.includes(name))
  return [...kept, PublicReadOnlyGuard]
}
