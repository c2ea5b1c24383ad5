import type { Editor } from '@tiptap/core'
import type { ResolvedPos } from '@tiptap/pm/model'
import {
  Copy,
  IndentIncrease,
  Link2,
  type LucideIcon,
  MessageSquare,
  Plus,
  Repeat,
  Scissors,
  Trash2,
} from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { deleteBlockAt, getBlockRange } from '../../blocks/actions/blockRange.ts'
import { copyOrCutBlock } from '../../blocks/actions/copyOrCutBlock.ts'
import type { BlockAction } from '../../blocks/actions/getBlockActions.ts'
import { copyLink } from '../../collab/anchorLinks/copyLink.ts'
import { openBlockComment } from '../../collab/anchors/commentServices.ts'
import { TEXT_BLOCK_TYPES } from '../../editing/actionMenu/textBlockTypes.ts'
import { type ActionName, memoAction, runAction } from '../../editing/actions.ts'
import { getCardId } from '../../editing/blockTypes.ts'
import { isListItem } from '../../editing/commands/listItemAround.ts'
import { type TextKey, translate, useTranslate } from '../../shell/i18n.ts'
import { showHostToast } from '../../shell/services/hostToast.ts'
import { TextColorHighlightPanel } from '../../tables/colors/TextColorHighlightPanel.tsx'
import { TableEntries } from '../../tables/controls/TableEntries.tsx'
import { deleteTable } from '../../tables/operations/deleteTable.ts'
import { Separator } from '../../ui/controls/Separator.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { Menu } from '../../ui/menu/Menu.tsx'
import { MenuContent } from '../../ui/menu/MenuContent.tsx'
import { MenuEntry } from '../../ui/menu/MenuEntry.tsx'
import { MenuItemRadio } from '../../ui/menu/MenuItemCheck.tsx'
import { getInsertItems, type PlaceInBlock } from '../slashMenu/slashItems.ts'
import type { FoundBlock } from './blockAtPoint.ts'
import { blockKind } from './blockIcon.ts'
import { mayWrite, offeredActions } from './offeredActions.ts'
import { selectAt, selectionAt } from './placesOfBlock.ts'
import { SizeGrid } from './SizeGrid.tsx'

const ALIGNMENTS = [
  ['alignLeft', 'left'],
  ['alignCenter', 'center'],
  ['alignRight', 'right'],
] as const

interface BlockMenuProps {
  editor: Editor
  /** Follows its block while others write. */
  block: FoundBlock
  anchor: Element
  onClose(): void
}

function isNestedItem($line: ResolvedPos): boolean {
  const items = Array.from({ length: $line.depth }, (_, depth) => isListItem($line.node(depth).type.name))
  return items.filter(Boolean).length > 1
}

/** What can be done to one block. */
export default function BlockMenu({ editor, block, anchor, onClose }: BlockMenuProps) {
  const translate = useTranslate()
  // The menu stays under the pointer when a colleague's line moves the block: else, another entry would be chosen.
  const [pointerPlace] = useState(() => {
    const rect = anchor.getBoundingClientRect()
    return { contextElement: anchor, getBoundingClientRect: () => rect }
  })
  const { node, position } = block
  const offered = offeredActions(editor, node)
  const kind = blockKind(node, editor.state.doc.resolve(position).parent)
  const $line = selectionAt(editor, block, 'all')?.$from
  const line = $line?.parent
  const isIndented = Boolean($line && (line!.attrs.indent || isNestedItem($line)))
  const act = (place: PlaceInBlock, name: ActionName, value?: unknown) => {
    if (!selectAt(editor, block, place)) return
    runAction(editor, name, value as never)
    // The next letter would replace all of the text.
    if (place === 'all') editor.commands.setTextSelection(editor.state.selection.to)
  }

  const entry = (action: BlockAction, icon: LucideIcon, text: TextKey, run: () => void) =>
    offered.has(action) && (
      <MenuEntry key={action} className={action === 'delete' ? 'is-destructive' : ''} onClick={run}>
        <Icon icon={icon} />
        {translate(text)}
      </MenuEntry>
    )
  const groups = [
    [
      node.type.name === 'table' && mayWrite(editor) && (
        <TableEntries key="table" editor={editor} tablePos={position} />
      ),
    ],
    [
      offered.has('convert') && (
        <Submenu key="convert" icon={Repeat} text="memo.editor.block.type">
          {([...TEXT_BLOCK_TYPES, 'blockquote', 'codeBlock'] as const).map(name => (
            <MenuItemRadio
              key={name}
              checked={name === kind}
              onClick={() => act(name === 'blockquote' ? 'all' : 'firstLine', name)}
            >
              <Icon icon={memoAction(name).icon} />
              {translate(memoAction(name).text)}
            </MenuItemRadio>
          ))}
        </Submenu>
      ),
      offered.has('insert') && (
        <Submenu key="insert" icon={Plus} text="memo.editor.block.insert">
          {getInsertItems(editor, place => selectionAt(editor, block, place)).map(
            ({ key, icon, label, value, place }) =>
              key === 'table' || key === 'column' ? (
                <Submenu key={key} icon={icon} text={memoAction(key as ActionName).text}>
                  {key === 'table' ? (
                    <SizeGrid
                      rows={6}
                      columns={8}
                      onPick={(rows, cols) => act(place, 'table', { rows, cols, withHeaderRow: false })}
                    />
                  ) : (
                    <SizeGrid
                      rows={1}
                      columns={5}
                      leastColumns={2}
                      onPick={(_row, count) => act(place, key as ActionName, count)}
                    />
                  )}
                </Submenu>
              ) : (
                <MenuEntry key={key} onClick={() => act(place, key as ActionName, value)}>
                  <Icon icon={icon} />
                  {label}
                </MenuEntry>
              ),
          )}
        </Submenu>
      ),
      offered.has('indentAlign') && (
        <Submenu key="indentAlign" icon={IndentIncrease} text="editor.alignment.indent.title">
          {ALIGNMENTS.map(([name, side]) => (
            <MenuItemRadio
              key={name}
              checked={side === (line?.attrs.textAlign ?? 'left')}
              onClick={() => act('all', name)}
            >
              <Icon icon={memoAction(name).icon} />
              {translate(memoAction(name).text)}
            </MenuItemRadio>
          ))}
          {(['indent', 'outdent'] as const).map(name => (
            <MenuEntry
              key={name}
              disabled={name === 'outdent' && !isIndented}
              onClick={() => act('all', name)}
            >
              <Icon icon={memoAction(name).icon} />
              {translate(memoAction(name).text)}
            </MenuEntry>
          ))}
        </Submenu>
      ),
      offered.has('color') && (
        <Submenu
          key="color"
          icon={memoAction('textColor').icon}
          text="memo.editor.text.color.title"
          className="memo-colors-menu"
        >
          <TextColorHighlightPanel
            editor={editor}
            onTextColorPick={color => act('all', 'textColor', color ?? undefined)}
            onHighlightPick={color => act('all', 'highlight', color ?? undefined)}
            selectedTextColor={null}
            selectedHighlightColor={null}
          />
        </Submenu>
      ),
    ],
    [
      entry('comment', MessageSquare, 'common.comment.label', () =>
        openBlockComment(editor, position, node.type.name, getCardId(node)),
      ),
      entry('copy', Copy, 'common.copy.label', () => void copyBlock(editor, position, false)),
      entry('cut', Scissors, 'common.cut.label', () => void copyBlock(editor, position, true)),
      entry(
        'copyAnchor',
        Link2,
        'memo.anchor.link.copy.label',
        () => void copyLink(editor, getBlockRange(editor, position, false) ?? undefined),
      ),
    ],
    [
      entry('delete', Trash2, 'common.delete.label', () => {
        const deleteIt = node.type.name === 'table' ? deleteTable : deleteBlockAt
        if (!mayWrite(editor) || !deleteIt(editor, position))
          showHostToast(translate('common.operation.failed.label'), 'error')
      }),
    ],
  ].filter(group => group.some(Boolean))

  return (
    <Menu
      open
      onOpenChange={() => {
        onClose()
        editor.view.focus()
      }}
      anchor={pointerPlace}
      isAnchorTrigger
    >
      <MenuContent aria-label={translate('memo.editor.block.actions')} returnFocus={false}>
        {groups.flatMap((group, index) =>
          // biome-ignore lint/suspicious/noArrayIndexKey: the groups stay in their order
          index ? [<Separator key={index} orientation="horizontal" />, ...group] : group,
        )}
      </MenuContent>
    </Menu>
  )
}

interface SubmenuProps {
  icon: LucideIcon
  text: TextKey
  className?: string
  children: ReactNode
}

function Submenu({ icon, text, className, children }: SubmenuProps) {
  const translate = useTranslate()
  const trigger = (
    <MenuEntry>
      <Icon icon={icon} />
      {translate(text)}
    </MenuEntry>
  )
  return (
    <Menu trigger={trigger}>
      <MenuContent className={className}>{children}</MenuContent>
    </Menu>
  )
}

async function copyBlock(editor: Editor, position: number, cut: boolean) {
  const outcome = await copyOrCutBlock(editor, position, { cut, isAllowed: () => mayWrite(editor) })
  if (outcome === 'blocked' || outcome === 'undone' || editor.isDestroyed) return
  if (outcome === 'ok')
    showHostToast(translate(cut ? 'memo.editor.block.cutSuccess' : 'common.copied.label'), 'success')
  else
    showHostToast(
      translate(outcome === 'changed' ? 'memo.editor.block.cutChanged' : 'memo.editor.block.clipboardFailed'),
      'error',
    )
}
