import { ChevronDown, Languages } from 'lucide-react'
import { useTranslate } from '../../shell/i18n.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { Menu } from '../../ui/menu/Menu.tsx'
import { MenuContent } from '../../ui/menu/MenuContent.tsx'
import { MenuItemRadio } from '../../ui/menu/MenuItemCheck.tsx'
import { TRANSCRIPT_LANGUAGES } from '../transcript/languages.ts'

/** The language in which the transcript is written. */
export function LanguagePicker({ language, onChange }: { language: string; onChange(code: string): void }) {
  const translate = useTranslate()
  const current = TRANSCRIPT_LANGUAGES.find(({ code }) => code === language) ?? TRANSCRIPT_LANGUAGES[0]
  const trigger = (
    <Button
      data-style="ghost"
      data-size="small"
      className="meeting-language"
      aria-label={`${translate('memo.meeting.transcript.language')}: ${current.label}`}
    >
      <Icon icon={Languages} size={16} />
      <span>{current.label}</span>
      <Icon icon={ChevronDown} size={14} />
    </Button>
  )
  return (
    <Menu trigger={trigger} placement="bottom-end">
      <MenuContent>
        {TRANSCRIPT_LANGUAGES.map(({ code, label }) => (
          <MenuItemRadio key={code} checked={code === current.code} onClick={() => onChange(code)}>
            {label}
          </MenuItemRadio>
        ))}
      </MenuContent>
    </Menu>
  )
}
