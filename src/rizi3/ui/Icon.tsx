import type { LucideIcon, LucideProps } from 'lucide-react'

type IconProps = LucideProps & { icon: LucideIcon }

/** A Lucide icon in the colour and the line weight of this interface. Hidden from screen readers: label its button. */
export function Icon({ icon: Drawing, size = 18, ...props }: IconProps) {
  return <Drawing size={size} strokeWidth={1.5} absoluteStrokeWidth aria-hidden="true" {...props} />
}
