import type { Editor } from '@tiptap/core'
import {
  areCommentsHidden,
  isCommentAvailable,
  subscribeCommentServices,
} from '../../collab/anchors/commentServices.ts'
import {
  blockType,
  getCardId,
  isBlockActionLocked,
  isCommentableBlockType,
} from '../../editing/blockTypes.ts'
import { followEditable } from '../../editing/focus/followEditable.ts'
import { isFeatureEnabled } from '../../shell/config/features.ts'
import { getHostProps, subscribeHostProps } from '../../shell/config/hostConfiguration.ts'
import { getCurrentMemoId, isQuickMode, usesNativeCardMenu } from '../../shell/config/modes.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { hasEditRight } from '../../shell/editRight.ts'
import { getBlockActions } from '../actions/getBlockActions.ts'
import { getCardElementPos, readCardToolbarActions } from './cardElement.ts'
import {
  type CardConditions,
  cardCommandOf,
  getCardToolbarEntries,
  isCardToolbarEntryAvailable,
} from './cardToolbarEntries.ts'

type Flags = Partial<Record<string, boolean>>

/** What the host needs to draw the menu of a card. */
export interface CardToolbarDescriptor {
  cardId: string
  cardType: string
  /** Of images only. */
  align?: 'left' | 'center' | 'right'
  /** By command of the host, at least one of them true. */
  show: Flags
}

/** What this person may do with cards in this editor at all. Empty where nothing is allowed. */
export function getCardContextCapabilities(
  editor: Editor,
): Partial<Record<'copy' | 'cut' | 'paste' | 'comment' | 'delete' | 'canChangeStyle', boolean>> {
  const { editor: open, loading, compatBlocked } = useEditorStore.getState()
  if (editor.isDestroyed || compatBlocked || (open && open !== editor) || isQuickMode()) return {}
  const mayEdit = editor.isEditable && hasEditRight(getHostProps())
  const mayComment =
    open === editor &&
    !loading &&
    getCurrentMemoId() !== '' &&
    !areCommentsHidden() &&
    isFeatureEnabled('SELECT_COMMENT')
  return {
    copy: true,
    cut: mayEdit,
    paste: mayEdit,
    comment: mayComment,
    delete: mayEdit,
    canChangeStyle: mayEdit,
  }
}

interface Card extends CardConditions {
  nodeType: string
  attrs: Readonly<Record<string, unknown>>
}

/** The commands that the host can offer for one card. What can never apply to its type is left out. */
export function getBlockActionCapabilities({ nodeType, attrs, ...conditions }: Card): Flags {
  const { editable, commentAvailable } = conditions
  const canComment = isCommentableBlockType(nodeType)
  const comment = canComment && commentAvailable && !isBlockActionLocked(nodeType, attrs)
  const entries = getCardToolbarEntries(nodeType)
  const actions = entries.map(({ action }) => action)
  if (actions.join() === 'comment') return { comment }
  const isForReaders = actions.includes('download') || actions.includes('fullscreen')
  if (!editable && !isForReaders && comment) return { comment }
  if (nodeType === 'subpageIndex') return { delete: editable, comment }
  if (!entries.length) {
    const actions = getBlockActions(nodeType, attrs, { editable, commentAvailable })
    const flags = { copy: actions.has('copy'), cut: actions.has('cut'), delete: actions.has('delete') }
    return canComment ? { ...flags, comment } : flags
  }
  const flags: Flags = { copy: editable, cut: editable }
  for (const entry of entries) {
    const command = cardCommandOf(entry.action)
    if (command) flags[command] = isCardToolbarEntryAvailable(entry, conditions)
  }
  return { ...flags, comment: commentAvailable }
}

/** Whether a card of this type would have anything in its menu. */
export function hasCardMenu({
  nodeType,
  enabledActions = [],
  ...conditions
}: { nodeType: string; enabledActions?: readonly string[] } & Omit<CardConditions, 'enabled'>): boolean {
  const card = { nodeType, attrs: {}, enabled: new Set(enabledActions), ...conditions }
  return hasSome(getBlockActionCapabilities(card))
}

/** What the host needs for the menu of a card in the page. Null for a card without one. */
export function describeCardToolbar({
  editor,
  card,
}: {
  editor: Editor
  card: Element
}): CardToolbarDescriptor | null {
  const cardType = card.getAttribute('data-block-toolbar') ?? ''
  const position = blockType(cardType)?.cardActions ? getCardElementPos(editor, card) : null
  const node = position === null ? null : editor.state.doc.nodeAt(position)
  const cardId = node && getCardId(node)
  if (!cardId) return null

  const show = commandsOf(editor, card, cardType, node.attrs)
  if (!hasSome(show)) return null
  if (!blockType(cardType)?.cardActions?.includes('align-left')) return { cardId, cardType, show }
  const align = ['center', 'right'].includes(node.attrs.align) ? node.attrs.align : 'left'
  return { cardId, cardType, align, show }
}

function commandsOf(
  editor: Editor,
  card: Element,
  nodeType: string,
  attrs: Readonly<Record<string, unknown>>,
): Flags {
  if (nodeType === 'messageLinkBlot') {
    if (!usesNativeCardMenu()) return {}
    const { canChangeStyle: _, ...commands } = getCardContextCapabilities(editor)
    return commands
  }
  const commentAvailable = isCommentAvailable(editor)
  const isIndex = nodeType === 'subpageIndex'
  const mayEditIndex = isIndex && canEditSubpageIndex()
  if (isIndex && !mayEditIndex && !(isFeatureEnabled('subpageIndex') && commentAvailable)) return {}
  return getBlockActionCapabilities({
    nodeType,
    attrs,
    enabled: readCardToolbarActions(card),
    editable: editor.isEditable && (!isIndex || mayEditIndex),
    commentAvailable,
  })
}

/** Whether this person may change or delete an index of subpages. */
export function canEditSubpageIndex(): boolean {
  return isFeatureEnabled('subpageIndex') && hasEditRight(getHostProps())
}

/** Calls back when cards may have gained or lost an action, until the returned function is called. */
export function followCardContext(editor: Editor, changed: () => void): () => void {
  const ends = [
    followEditable(editor, changed),
    subscribeHostProps(changed),
    subscribeCommentServices(changed),
    useEditorStore.subscribe((now, before) => {
      const isOther = (['editor', 'documentId', 'loading', 'compatBlocked'] as const).some(
        field => now[field] !== before[field],
      )
      if (isOther) changed()
    }),
  ]
  return () => {
    for (const end of ends) end()
  }
}

function hasSome(flags: Flags): boolean {
  return Object.values(flags).includes(true)
}
