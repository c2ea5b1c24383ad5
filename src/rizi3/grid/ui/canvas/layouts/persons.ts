import { createCircle, createRect, createText } from '@visactor/vtable/es/vrender'
import { nameMark } from '../../../../ui/controls/nameMark.ts'
import { personColor } from '../../../../ui/controls/personColor.ts'
import { t } from '../../../core/index.ts'
import { loadCachedImage } from '../../cells/imageCache.ts'
import type { GridPerson } from '../../cells/personField.ts'
import { beginPersonHover, endPersonHover, getPerson, toTextList } from '../../cells/persons.ts'
import { FONT_FAMILY, getTokens, SIZE } from '../../tokens.ts'
import { type CellLayout, rowOf } from './primitives.ts'

/** People with their pictures and names. */
export function createPersonLayout(isMultiple: boolean): CellLayout {
  return cell => {
    const row = rowOf(cell)
    const { textPrimary, textPlaceholder } = getTokens()
    const ids = toTextList(cell.dataValue)
    const shown = isMultiple ? ids : ids.slice(0, 1)
    for (const [place, id] of shown.entries()) {
      const gap = place ? SIZE.gapNormal : SIZE.paddingL
      const person = getPerson(id)
      if (!person) {
        const name = t('memo.database.person.unknown')
        row.text(name, { gap, fill: textPlaceholder, maxWidth: row.room(gap) })
        continue
      }
      drawAvatar(row, person, gap)
      watchHover(row, person)
      const room = row.room(SIZE.gapSmall)
      const maxWidth = shown.length > 1 ? Math.min(room, 64) : room
      row.text(person.name, { gap: SIZE.gapSmall, fill: textPrimary, maxWidth })
    }
    return { rootContainer: row.group, renderDefault: false }
  }
}

function drawAvatar(row: ReturnType<typeof rowOf>, person: GridPerson, gap: number) {
  const size = SIZE.avatar
  const image = person.avatarUrl ? loadCachedImage(person.avatarUrl) : undefined
  if (image) return row.image({ gap, width: size, height: size, radius: size / 2, image })
  const x = row.place(size, gap)
  const middle = { x: x + size / 2, y: row.height / 2 }
  const fill = person.color ?? personColor(person.name.trim())
  row.group.appendChild(createCircle({ ...middle, radius: size / 2, fill, pickable: false }))
  row.group.appendChild(
    createText({
      ...middle,
      text: nameMark(person.name),
      fill: '#ffffff',
      fontSize: 12,
      fontWeight: 500,
      fontFamily: FONT_FAMILY,
      textAlign: 'center',
      textBaseline: 'middle',
      pickable: false,
    }),
  )
}

/** Tells when the pointer rests on the avatar that was drawn last. */
function watchHover(row: ReturnType<typeof rowOf>, person: GridPerson) {
  const size = SIZE.avatar
  row.back(size)
  const area = createRect({
    x: row.place(size, 0),
    y: (row.height - size) / 2,
    width: size,
    height: size,
    fill: true,
    fillOpacity: 0,
  })
  area.addEventListener('pointerenter', event => {
    const { nativeEvent, canvas } = event as unknown as {
      nativeEvent: PointerEvent
      canvas: { x: number; y: number }
    }
    if (nativeEvent.pointerType !== 'mouse') return
    const { x1, y1 } = area.globalAABBBounds
    const [left, top] = [x1 + nativeEvent.clientX - canvas.x, y1 + nativeEvent.clientY - canvas.y]
    beginPersonHover(person, new DOMRect(left, top, size, size))
  })
  area.addEventListener('pointerleave', endPersonHover)
  row.group.appendChild(area)
}
