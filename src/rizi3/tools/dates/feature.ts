import { CalendarDays } from 'lucide-react'
import { readTimestamp, timestampOfDay } from '../../editing/content/formatDateLabel.ts'
import type { Feature, MemoAction } from '../../editing/features.ts'
import { caretRect } from '../../editing/view/editorAnchor.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { Platform } from '../../shell/platform.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { DatePicker } from './DatePicker.tsx'
import dateStyles from './date.css?inline'
import { DateChip } from './dateNode.ts'
import { openPicker } from './datePickerStore.ts'

declare module '../../editing/features.ts' {
  interface FeatureActions {
    date: MemoAction
  }
}

addStyles(dateStyles, 'blocks')

export const dates: Feature = {
  extensions: { document: () => [DateChip], display: () => [DateChip] },
  actions: {
    date: {
      text: 'common.date.label',
      icon: CalendarDays,
      isAllowed: ({ state }, { $to } = state.selection) => !$to.parent.type.spec.code,
      request(editor) {
        const initialTimestamp = String(Date.now())
        if (Platform.isApp()) return hostBus.emit('editor.date.click', { timestamp: initialTimestamp })
        openPicker({
          anchorRect: caretRect(editor, editor.state.selection.from),
          initialTimestamp,
          onPick: timestamp => void editor.chain().focus().insertDate({ timestamp }).run(),
        })
      },
    },
  },
  hostCommands: {
    'editor.insert.date'(editor, { id, timestamp }) {
      const day = readTimestamp(String(timestamp ?? ''))
      if (!day || !editor.isEditable) return
      const date = { timestamp: timestampOfDay(day) }
      if (typeof id === 'string' && id) editor.commands.upsertDate({ id, ...date })
      else editor.commands.insertDate(date)
    },
  },
  frame: { besideText: DatePicker },
}
