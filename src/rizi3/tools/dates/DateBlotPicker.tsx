import { type ComponentProps, useEffect, useMemo } from 'react'
import { readTimestamp, timestampOfDay } from '../../editing/content/formatDateLabel.ts'
import { useTranslate } from '../../shell/i18n.ts'
import Calendar from '../../ui/controls/Calendar.tsx'
import { overlayLayer } from '../../ui/overlays/overlayLayer.ts'
import { Popover } from '../../ui/overlays/Popover.tsx'
import { dismissOnScroll } from '../../ui/placement/dismissOnScroll.ts'
import { closePicker, type useDatePickerStore } from './datePickerStore.ts'

type Picker = NonNullable<ReturnType<typeof useDatePickerStore.getState>['open']>

export default function DateBlotPicker({ anchorRect, initialTimestamp, onPick, anchorEl, trigger }: Picker) {
  const translate = useTranslate()
  const anchor = useMemo<ComponentProps<typeof Popover>['anchor']>(
    () => ({ getBoundingClientRect: () => anchorRect, contextElement: trigger }),
    [anchorRect, trigger],
  )
  useEffect(
    () =>
      dismissOnScroll({
        onDismiss: closePicker,
        anchorEl,
        isSelfScroll: target => target instanceof Node && overlayLayer().contains(target),
      }),
    [anchorEl],
  )
  const selected = readTimestamp(initialTimestamp)
  return (
    <Popover
      open
      onOpenChange={closePicker}
      anchor={anchor}
      isAnchorTrigger
      label={translate('common.date.label')}
      className="date-blot-picker-dropdown"
    >
      <Calendar
        selected={selected}
        onSelect={day => {
          // Pressing the selected day again keeps it.
          if (day ?? selected) onPick(timestampOfDay((day ?? selected)!))
          closePicker()
        }}
      />
    </Popover>
  )
}
