import { type CommandProps, Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { blockClipboard } from './blockClipboard.ts'
import { createGridBlockController, type GridBlockController } from './blockController.ts'
import { createDatabaseLifecycle, type DatabaseLifecycle } from './databaseLifecycle.ts'
import { deleteGuard } from './deleteGuard.ts'

declare module '@tiptap/core' {
  interface Storage {
    gridBlockGuard: { controller?: GridBlockController }
  }
}

/** Keeps the databases of a memo in step with their tables when blocks are deleted, cut, pasted, undone and redone. */
export const GridBlockGuard = Extension.create<{ enabled: boolean }, { controller?: GridBlockController }>({
  name: 'gridBlockGuard',

  addOptions: () => ({ enabled: true }),
  addStorage: () => ({}),

  // In place of the commands of the editor's own history.
  addCommands() {
    const { storage } = this
    const travel = (direction: 'undo' | 'redo') => () => (props: CommandProps) =>
      storage.controller?.history(direction, props) ?? false
    return { undo: travel('undo'), redo: travel('redo') }
  },

  addProseMirrorPlugins() {
    const { editor, storage } = this
    const { enabled } = this.options
    let lifecycle: DatabaseLifecycle | undefined
    const controller = createGridBlockController(editor, () => lifecycle)
    storage.controller = controller
    return [
      new Plugin({
        view() {
          if (enabled) lifecycle = createDatabaseLifecycle(editor)
          return { destroy: () => lifecycle?.destroy() }
        },
      }),
      deleteGuard(editor, enabled, controller),
      blockClipboard(editor, enabled, controller),
    ]
  },
})
