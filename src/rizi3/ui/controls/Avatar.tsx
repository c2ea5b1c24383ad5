import { User } from 'lucide-react'
import { type CSSProperties, type MouseEventHandler, useState } from 'react'
import { Icon } from '../Icon.tsx'
import { readableOn } from '../readableOn.ts'
import { addStyles } from '../styleRoot.ts'
import avatarStyles from './Avatar.css?inline'
import { nameMark } from './nameMark.ts'
import { personColor } from './personColor.ts'

addStyles(avatarStyles)

interface AvatarProps {
  name?: string
  /** The picture's address, or a short text to show in its place. Without one, the name stands for it. */
  src?: string
  /** The person's colour, as "#rrggbb". Without one it follows from the text. */
  color?: string
  /** In px. */
  size?: number
  fontSize?: number
  /** Only for the eye: the name is written beside it. */
  decorative?: boolean
  className?: string
  style?: CSSProperties
  onClick?: MouseEventHandler
}

const PICTURE_ADDRESS = /^(https?:|data:|blob:|\/)/i

/** A person's picture. While it can't be had, their first letter; an empty head for nobody. */
export function Avatar(props: AvatarProps) {
  const { name = '', src = '', size = 28, fontSize = Math.round(size * 0.46), decorative } = props
  const [broken, setBroken] = useState<string>()
  const isPicture = PICTURE_ADDRESS.test(src)
  const isShown = isPicture && src !== broken
  const text = isPicture ? '' : src.trim()
  const mark = text ? [...text].slice(0, 2).join('').toUpperCase() : nameMark(name)
  const color = mark ? (props.color ?? personColor(text || name.trim())) : undefined
  const style: CSSProperties = {
    width: size,
    height: size,
    fontSize,
    ...(color && { background: color, color: readableOn(color) }),
    ...props.style,
  }
  const label = decorative ? { 'aria-hidden': true } : { role: 'img', 'aria-label': name, title: name }
  return (
    // The mark is drawn by the style sheet: it is no text that a menu would search or a person copy.
    // biome-ignore lint/a11y/noStaticElementInteractions: whoever makes it clickable offers a button for the keyboard
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <span
      className={`richkit-avatar ${props.className ?? ''}`}
      style={style}
      data-mark={isShown || !mark ? undefined : mark}
      onClick={props.onClick}
      {...label}
    >
      {isShown ? (
        <img src={src} alt="" draggable={false} onError={() => setBroken(src)} />
      ) : (
        !mark && <Icon icon={User} size={size * 0.6} />
      )}
    </span>
  )
}
