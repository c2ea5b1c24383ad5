import { useState } from 'react'
import avatarStyles from './Avatar.css?inline'
import { nameMark } from './nameMark.ts'
import { readableOn } from './readableOn.ts'
import { addStyles } from './styleRoot.ts'

addStyles(avatarStyles)

interface AvatarProps {
  name: string
  /** The picture's address. Without one, or while it can't be had, the name stands for it. */
  picture?: string
  /** The person's colour, as "#rrggbb". */
  color?: string
  /** In px. */
  size?: number
}

/** A person's picture. Beside a written name it needs no text of its own. */
export function Avatar({ name, picture, color = '#68707c', size = 28 }: AvatarProps) {
  const [broken, setBroken] = useState<string>()
  const style = {
    width: size,
    height: size,
    fontSize: size * 0.38,
    background: color,
    color: readableOn(color),
  }
  return (
    <span className="richkit-avatar" style={style} role="img" aria-label={name} title={name}>
      {picture && picture !== broken ? (
        <img src={picture} alt="" draggable={false} onError={() => setBroken(picture)} />
      ) : (
        nameMark(name)
      )}
    </span>
  )
}
