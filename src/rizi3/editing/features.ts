import type { ChainedCommands, Editor, Extensions } from '@tiptap/core'
import type { Selection } from '@tiptap/pm/state'
import type { LucideIcon } from 'lucide-react'
import type { ComponentType, RefObject } from 'react'
import type * as Y from 'yjs'
import type { ToolbarCommand } from '../shell/bus/hostEvents.ts'
import type { HostProps } from '../shell/config/hostProps.ts'
import type { TextKey } from '../shell/i18n.ts'
import type { MarkdownBlock, ReadBlock } from './content/markdownBlock.ts'

/**
 * What one feature (a block, a menu, a panel) adds to the memo editor. Its folder exports one such record from
 * `feature.ts`, and `app/features.ts` lists it there.
 */
export interface Feature {
  /** Extensions by editor kit. The display kit must accept every node and mark of the document kit. */
  extensions?: { [Kit in keyof KitOptions]?: (options: KitOptions[Kit]) => Extensions }
  /** What its blocks are, by node type. */
  blocks?: Readonly<Record<string, BlockType>>
  /** What the parse rules read beyond plain HTML and `data-` attributes: the cleaning of outside HTML keeps it. */
  readHtml?: { elements?: readonly string[]; attributes?: readonly string[] }
  /** Reads a block as its node's `renderMarkdown` writes it. Nothing for all other Markdown; the first answer counts. */
  readMarkdown?(block: MarkdownBlock): ReadBlock | null
  actions?: Partial<FeatureActions>
  /** What the host's buttons and menus do, by command id. */
  hostCommands?: Record<string, HostCommand>
  /** Components around the text of the memo page. Each loads and fails on its own. */
  frame?: Partial<Record<FramePlace, ComponentType<FrameProps>>>
  /** What opens over any page that shows a memo, previews for readers without an account included. */
  window?: ComponentType
  pages?: readonly FeaturePage[]
  /** Pages without a memo, by the host's `displayEditor`. */
  displays?: Partial<Record<HostProps['displayEditor'], ComponentType>>
  /** What runs beside an open editor, by a name for the log. Each returns what ends it. */
  companions?: Record<string, (memo: OpenMemo) => () => void>
}

/** What the menus, toolbars, comments and tables have to know of a node type. */
export interface BlockType {
  /** Whether it gets an `id` as a block. Meeting cards and formulas within text have keys of their own. */
  hasId: boolean
  /**
   * Decides what can be done to it: everything that there is for lines of text, copying and deleting for components.
   * References belong to objects elsewhere in the app and can only be commented on. Uploads and what is a part of
   * another block, such as a table's cell, have no menu.
   */
  kind: 'text' | 'component' | 'reference' | 'upload' | 'part'
  /** Whether a comment can belong to the whole block. It holds the block by its id, which it can't where other blocks stand inside. */
  isCommentable?: boolean
  /** What stands for a block without text in quotes, searches and plain text, such as "[Image]". */
  label?: () => string
  /** The name of the action that inserts it, whose icon it has. */
  insertedBy?: string
  /** Its icon, if no action inserts it. */
  icon?: LucideIcon
  /** What its toolbar and the host's menu can ever offer. Without any, a card offers what the block menu does. */
  cardActions?: readonly CardAction[]
  /** Whether a block with these attributes can't be copied, deleted or commented on now. */
  isLocked?: (attributes: Readonly<Record<string, unknown>>) => boolean
  /** The least width in px that it needs in a table cell. */
  minCellWidth?: number
  /** Whether it has tools of its own, in place of the toolbar for selected text. */
  hasOwnTools?: boolean
}

/** "comment", "trash" and the alignments are done for a card. All others it does itself: see `offerCardActions`. */
export type CardAction =
  | 'align-left'
  | 'align-center'
  | 'align-right'
  | 'edit'
  | 'download'
  | 'fullscreen'
  | 'caption'
  | 'comment'
  | 'trash'

/** The options of each editor kit. Kits add theirs by declaration merging. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by the kits
export interface KitOptions {}

/** The actions that features add, by name. Each feature adds its own by declaration merging. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by the features
export interface FeatureActions {}

/** Something that a user can do to a memo. Toolbars, menus, shortcuts and the host's buttons all read this record. */
export interface MemoAction<Value = string> {
  /** The text key of its name. */
  text: TextKey
  icon: LucideIcon
  /** What forbids it at the selection, or at another one, although the schema would allow it. */
  isAllowed?(editor: Editor, selection?: Selection): boolean
  /**
   * Adds its commands to a chain. Colours take a value, and none to remove them. `canRunAction` tries the chain on a
   * transaction that it discards, so this must do nothing but change the document.
   */
  run?(chain: ChainedCommands, value?: Value): ChainedCommands
  /** Asks the host for something or opens a picker, once `run` has changed the document. */
  request?(editor: Editor): void
  /** Also for users who may only read, such as copying. */
  forReaders?: boolean
  /** Offers it in the slash menu and in the menu of a block. */
  slash?: {
    /** What finds it beside its name, parted by spaces. */
    keywords: string
    /** What makes the same block when it is typed at the start of a line. */
    hint?: string
    value?: Value
  }
}

export type HostCommand = (editor: Editor, payload: ToolbarCommand['payload']) => void

export type FramePlace =
  /** In the text column. */
  | 'beforeText'
  | 'afterText'
  /** Beside the text column, and scrolls with it: the comments. */
  | 'comments'
  /** Around the page: what floats, such as menus. */
  | 'besideText'
  /** The same, where there is a pointer and the memo isn't blocked by content of a newer version. */
  | 'hoverTools'

export interface FrameProps {
  editor: Editor
  /** The element that scrolls the text. In the native app the page itself scrolls. */
  scroller: RefObject<HTMLElement | null>
  /** The text column around the editor. */
  column: RefObject<HTMLElement | null>
}

interface FeaturePage {
  /** The route, such as "/recording-note" or "/database/:memoId". The first page that matches is shown. */
  path: string
  Page: ComponentType<{ memoId?: string }>
}

export interface OpenMemo {
  editor: Editor
  yDoc: Y.Doc
}

let registered: readonly Feature[] | undefined

/** Called once, by `app/features.ts`, before the first editor is made. */
export function registerFeatures(features: readonly Feature[]) {
  registered = features
}

export function registeredFeatures(): readonly Feature[] {
  if (!registered) throw new Error('No features are registered: import app/features.ts first.')
  return registered
}

/** What the features add to an editor kit, in the order of their list. */
export function featureExtensions<Kit extends keyof KitOptions>(
  kit: Kit,
  options: KitOptions[Kit],
): Extensions {
  return registeredFeatures().flatMap(({ extensions }) => extensions?.[kit]?.(options) ?? [])
}
