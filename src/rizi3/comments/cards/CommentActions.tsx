import { Check, Ellipsis, type LucideIcon, Pencil, Reply, ThumbsUp, Trash2 } from 'lucide-react'
import { useTranslate } from '../../shell/i18n.ts'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { Menu } from '../../ui/menu/Menu.tsx'
import { MenuContent } from '../../ui/menu/MenuContent.tsx'
import { MenuEntry } from '../../ui/menu/MenuEntry.tsx'

interface CommentActionsProps {
  /** A bar of buttons, for a pointer. Without it, everything is in one menu. */
  isWeb: boolean
  isMenuOpen: boolean
  onMenuOpenChange(isOpen: boolean): void
  liked: boolean
  /** A missing permission counts as given. */
  canResolve?: boolean
  canEdit?: boolean
  canDelete?: boolean
  onLike(): void
  onReply(): void
  onResolve(): void
  onEdit(): void
  onDelete(): void
}

/** What a user can do with a comment. */
export function CommentActions(props: CommentActionsProps) {
  const { isWeb, liked, canResolve = true, canEdit = true, canDelete = true } = props
  const translate = useTranslate()
  const entry = (icon: LucideIcon, label: string, act: () => void, className?: string) => (
    <MenuEntry key={label} className={className} onClick={act}>
      <Icon icon={icon} />
      {label}
    </MenuEntry>
  )
  const reply = [Reply, translate('common.reply.label'), props.onReply] as const
  const resolve = [Check, translate('common.resolve.label'), props.onResolve] as const
  const like = [
    ThumbsUp,
    translate(liked ? 'common.liked.label' : 'common.like.label'),
    props.onLike,
  ] as const
  const edit = canEdit && entry(Pencil, translate('common.edit.label'), props.onEdit)
  const remove =
    canDelete && entry(Trash2, translate('common.delete.label'), props.onDelete, 'is-destructive')
  const hasMenu = !isWeb || edit || remove
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps clicks from selecting the thread
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div data-comment-actions="" className="memo-comment-actions" onClick={event => event.stopPropagation()}>
      {isWeb && (
        <>
          <IconButton
            icon={ThumbsUp}
            label={translate('common.like.label')}
            aria-pressed={liked}
            data-active-state={liked ? 'on' : 'off'}
            data-size="small"
            onClick={props.onLike}
          />
          <IconButton icon={reply[0]} label={reply[1]} data-size="small" onClick={reply[2]} />
          {canResolve && (
            <IconButton icon={resolve[0]} label={resolve[1]} data-size="small" onClick={resolve[2]} />
          )}
        </>
      )}
      {hasMenu && (
        <Menu
          open={props.isMenuOpen}
          onOpenChange={props.onMenuOpenChange}
          placement="bottom-end"
          trigger={<IconButton icon={Ellipsis} label={translate('common.more.label')} data-size="small" />}
        >
          <MenuContent>
            {!isWeb && entry(...reply)}
            {!isWeb && canResolve && entry(...resolve)}
            {edit}
            {!isWeb && entry(...like)}
            {remove}
          </MenuContent>
        </Menu>
      )}
    </div>
  )
}
