import type { NodeViewProps } from '@tiptap/react'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { openMemo } from '../../../testing/testMemo.ts'
import { markGridCreatedHere } from '../../core/identity/tableIdentity.ts'
import GridBlock from './GridBlock.tsx'

test('a database keeps its name in the memo while the server cannot be asked for it', async () => {
  markGridCreatedHere('local')
  const editor = openMemo(
    '<div data-type="gridTable" data-grid-local-id="local" data-grid-table-name="Budget"></div>',
  )
  const block = () => editor.state.doc.firstChild!
  const props = { editor, node: block(), getPos: () => 0, extension: { options: {} } }
  await render(<GridBlock {...(props as unknown as NodeViewProps)} />)
  await expect.poll(() => block().attrs).toMatchObject({ fieldCount: 1, tableName: 'Budget' })
})
