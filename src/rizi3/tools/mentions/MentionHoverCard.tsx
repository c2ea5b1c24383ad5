import { type MouseEventHandler, useMemo, useState } from 'react'
import { useTranslate } from '../../shell/i18n.ts'
import { requestMentionGrant } from '../../shell/services/mentions.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { Select } from '../../ui/controls/Select.tsx'
import { FloatingBox } from '../../ui/overlays/FloatingBox.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import cardStyles from './MentionHoverCard.css?inline'
import type { HoveredMention } from './useHoveredMention.ts'

addStyles(cardStyles)

interface HoverCardProps {
  mention: HoveredMention
  onClose(): void
  onMouseEnter: MouseEventHandler
  onMouseLeave: MouseEventHandler
  onMouseDown: MouseEventHandler
}

/** Lets the user give a mentioned person access to the memo. */
export default function MentionHoverCard({ mention, onClose, ...handlers }: HoverCardProps) {
  const translate = useTranslate()
  const [permission, setPermission] = useState<'view' | 'edit'>('view')
  // It stays under the pointer while a colleague's edit moves the mention.
  const anchor = useMemo(() => {
    const place = mention.chip.getBoundingClientRect()
    return { getBoundingClientRect: () => place }
  }, [mention])
  return (
    <FloatingBox
      anchor={anchor}
      placement="top-start"
      className="richkit-panel mention-hover-card"
      {...handlers}
    >
      <span>{translate('common.grant.label')}</span>
      <Select
        label={translate('memo.mention.permission.label')}
        hideLabel
        value={permission}
        onChange={event => setPermission(event.target.value as 'view' | 'edit')}
      >
        <option value="view">{translate('memo.view.label')}</option>
        <option value="edit">{translate('memo.edit.label')}</option>
      </Select>
      <span>{translate('permission.user.label')}</span>
      <Button
        data-style="primary"
        data-size="small"
        onClick={() => {
          requestMentionGrant(mention.id, mention.label, permission)
          onClose()
        }}
      >
        {translate('common.done.confirm.label')}
      </Button>
    </FloatingBox>
  )
}
