import type { Editor } from '@tiptap/core'
import { isRecord } from '../../../common/isRecord.ts'
import { randomId } from '../../../common/randomId.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { isFeatureEnabled } from '../../shell/config/features.ts'
import { getHostProps, subscribeHostProps } from '../../shell/config/hostConfiguration.ts'
import type { HostProps } from '../../shell/config/hostProps.ts'
import { isQuickMode } from '../../shell/config/modes.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { hasEditRight } from '../../shell/editRight.ts'
import { requestServer } from '../../shell/services/requestServer.ts'
import { findBlockPosById } from '../cards/cardElement.ts'
import { type SubpageIndexSnapshot, SubpageIndexStore } from './subpageIndexStore.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.subpageIndex.settings': {
      memoId: string
      cardId: string
      requestId: string
      maxDepth: number | null
    }
  }
  interface ToPage {
    'editor.subpageIndex.refresh': { memoId?: string }
    /** The answer to "editor.subpageIndex.settings", with its ids: how many levels the block shows, null for all. */
    'editor.subpageIndex.setLevels': {
      memoId: string
      cardId: string
      requestId: string
      maxDepth: number | null
    }
  }
}

const MOST_LEVELS = 10

/** Null stands for all levels. */
export function isValidSubpageDepth(depth: unknown): depth is number | null {
  return depth === null || (Number.isInteger(depth) && Number(depth) >= 1 && Number(depth) <= MOST_LEVELS)
}

/** Whether indexes of subpages may be inserted and changed in this editor. */
export function isSubpageIndexEnabled(editor: Editor): boolean {
  return (
    isFeatureEnabled('subpageIndex') && editor.isEditable && hasEditRight(getHostProps()) && !isQuickMode()
  )
}

type SubpageIndexController = ReturnType<typeof createSubpageIndexController>

const controllers = new WeakMap<Editor, SubpageIndexController>()

/** The one controller of an editor, made when it is first asked for. */
export function getSubpageIndexController(editor: Editor): SubpageIndexController {
  const controller = controllers.get(editor) ?? createSubpageIndexController(editor)
  controllers.set(editor, controller)
  return controller
}

/** Knows which memo an editor shows, and keeps the list of its subpages for all indexes in it. */
export function createSubpageIndexController(editor: Editor) {
  const store = new SubpageIndexStore(async memoId => {
    // The list is for people with an account, and the memo holds none.
    if (getHostProps()?.publicReadOnly) return { code: 40300, msg: '', data: null }
    return requestServer<Partial<SubpageIndexSnapshot>>({
      url: '/note/auth/subtree',
      method: 'GET',
      data: { memoId },
    })
  })
  /** Block ids to the request under which the host was asked for their settings. */
  const openSettingsRequests = new Map<string, string>()
  const options = editor.extensionManager.extensions.find(({ name }) => name === 'subpageIndex')?.options
  let isPreview = options?.preview === true
  let previewMemoId: string | undefined
  let lastProps: HostProps | null = null
  let identityKey = ''

  const hasIndex = () => {
    let found = false
    editor.state.doc.descendants(node => {
      found ||= node.type.name === 'subpageIndex'
      return !found && !node.isTextblock
    })
    return found
  }

  /** Brings the store to the memo and user that the editor shows now. Answers with the memo's id. */
  function syncIdentity(hostProps?: HostProps | null): string {
    lastProps = hostProps ?? getHostProps() ?? lastProps
    const ofStore = isPreview ? '' : useEditorStore.getState().documentId
    const memoId = String(previewMemoId || lastProps?.documentId || ofStore || '')
    const { orgId, userId, torgId, tuserId, docLocalId } = lastProps ?? ({} as Partial<HostProps>)
    const identity = [orgId, userId, torgId, tuserId, docLocalId].join('|')
    const key = `${identity}|${memoId}`
    if (key !== identityKey) openSettingsRequests.clear()
    identityKey = key
    store.setIdentity(identity, memoId)
    return memoId
  }

  /** A host that names no memo means the one that is shown. */
  function refresh(payload?: { memoId?: unknown }) {
    if (editor.isDestroyed) return
    const memoId = syncIdentity()
    if ((payload?.memoId ?? memoId) === memoId && hasIndex()) store.refresh()
  }

  function setLevels(payload: unknown) {
    if (!isRecord(payload) || editor.isDestroyed || !isSubpageIndexEnabled(editor)) return
    const { memoId, cardId, requestId, maxDepth = null } = payload
    const isExpected =
      memoId === syncIdentity() &&
      isValidSubpageDepth(maxDepth) &&
      typeof cardId === 'string' &&
      typeof requestId === 'string' &&
      openSettingsRequests.get(cardId) === requestId
    if (!isExpected) return
    openSettingsRequests.delete(cardId)
    const position = findBlockPosById(editor, cardId, 'subpageIndex')
    if (position === null) return
    editor.view.dispatch(editor.state.tr.setNodeAttribute(position, 'maxDepth', maxDepth))
    store.refresh()
  }

  return {
    store,
    syncIdentity,
    refresh,

    /** Shows the subpages of the memo whose HTML the editor displays. */
    setPreviewMemoId(memoId?: string) {
      isPreview = true
      previewMemoId = memoId
      syncIdentity()
    },

    /** Resolves when the server has answered, at once where there is nothing to ask. */
    ready(timeoutMs = 15_000): Promise<void> {
      const isAnswered = () => !['idle', 'loading'].includes(store.getSnapshot().status)
      if (!syncIdentity() || !hasIndex()) return Promise.resolve()
      store.load()
      if (isAnswered()) return Promise.resolve()
      return new Promise((resolve, reject) => {
        const end = () => {
          clearTimeout(timer)
          stop()
        }
        const timer = setTimeout(() => {
          end()
          reject(new Error('Subpage index loading timed out'))
        }, timeoutMs)
        const stop = store.subscribe(() => {
          if (!isAnswered()) return
          end()
          resolve()
        })
      })
    },

    /** Has the host let the user choose how many levels a block shows. */
    openSettings(blockId: string) {
      const position = isSubpageIndexEnabled(editor)
        ? findBlockPosById(editor, blockId, 'subpageIndex')
        : null
      if (position === null) return
      const memoId = syncIdentity()
      const requestId = randomId()
      openSettingsRequests.set(blockId, requestId)
      const { maxDepth } = editor.state.doc.nodeAt(position)!.attrs
      hostBus.emit('editor.subpageIndex.settings', { memoId, cardId: blockId, requestId, maxDepth })
    },

    /** Follows the host until the returned function is called, which ends the controller. */
    bind(): () => void {
      const follow = () => {
        syncIdentity()
        if (hasIndex()) store.load()
      }
      const ends = [
        hostBus.on('editor.subpageIndex.refresh', refresh),
        hostBus.on('editor.subpageIndex.setLevels', setLevels),
        subscribeHostProps(follow),
        useEditorStore.subscribe((now, before) => {
          if (now.documentId !== before.documentId) follow()
        }),
      ]
      return () => {
        for (const end of ends) end()
        openSettingsRequests.clear()
        store.dispose()
        controllers.delete(editor)
      }
    },
  }
}

/** Tells the indexes in a displayed text which memo it is of: the host says so, or the text itself does. */
export function applySubpagePreviewId(
  editor: Editor,
  { documentId, memoId, content }: { documentId?: unknown; memoId?: unknown; content?: unknown },
) {
  const given = documentId ?? memoId
  getSubpageIndexController(editor).setPreviewMemoId(typeof given === 'string' ? given : memoIdIn(content))
}

function memoIdIn(content: unknown): string | undefined {
  if (typeof content !== 'string') return undefined
  const page = new DOMParser().parseFromString(content, 'text/html')
  const index = page.querySelector('[data-type="subpageIndex"][data-subpage-memo-id]')
  return index?.getAttribute('data-subpage-memo-id') ?? undefined
}
