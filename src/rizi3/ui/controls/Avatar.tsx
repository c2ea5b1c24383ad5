import { useState } from 'react'
import { readableOn } from '../readableOn.ts'
import { addStyles } from '../styleRoot.ts'
import avatarStyles from './Avatar.css?inline'
import { nameMark } from './nameMark.ts'

addStyles(avatarStyles)

interface AvatarProps {
  name: string
  /** The picture's address. Without one, or while it can't be had, the name stands for it. */
  picture?: string
  /** The person's colour, as "#rrggbb". */
  color?: string
  /** In px. */
  size?: number
  /** Only for the eye: the name is written beside it. */
  decorative?: boolean
}

/** A person's picture. */
export function Avatar({ name, picture, color = '#68707c', size = 28, decorative }: AvatarProps) {
  const [broken, setBroken] = useState<string>()
  const style = {
    width: size,
    height: size,
    fontSize: size * 0.38,
    background: color,
    color: readableOn(color),
  }
  const label = decorative ? { 'aria-hidden': true } : { role: 'img', 'aria-label': name, title: name }
  const isShown = picture && picture !== broken
  return (
    // The mark is drawn by the style sheet: it is no text that a menu would search or a person copy.
    <span
      className="richkit-avatar"
      style={style}
      data-mark={isShown ? undefined : nameMark(name)}
      {...label}
    >
      {isShown && <img src={picture} alt="" draggable={false} onError={() => setBroken(picture)} />}
    </span>
  )
}
