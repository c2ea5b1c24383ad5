import { X } from 'lucide-react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import type { GridOption } from '../../core/index.ts'
import { tagColors } from '../cells/optionColors.ts'
import tagStyles from './OptionTag.css?inline'

addStyles(tagStyles)

interface OptionTagProps extends Pick<GridOption, 'name' | 'color' | 'fontColor'> {
  onRemove?(): void
}

/** An option as cells show it. */
export function OptionTag({ name, color, fontColor, onRemove }: OptionTagProps) {
  const translate = useTranslate()
  const { panel, text } = tagColors({ color, fontColor })
  return (
    <span className="grid-tag" style={{ background: panel, color: text }}>
      <span>{name}</span>
      {onRemove && (
        <button type="button" aria-label={`${translate('common.delete.label')}: ${name}`} onClick={onRemove}>
          <Icon icon={X} size={12} />
        </button>
      )}
    </span>
  )
}
