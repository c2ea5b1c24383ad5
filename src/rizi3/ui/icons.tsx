import type { ComponentProps } from 'react'

/** Every icon of the editor, drawn in strokes on a field of 20 by 20. Each area adds its own here. */
const DRAWINGS = {
  add: 'M10 4v12M4 10h12',
  back: 'M12.5 4.5 7 10l5.5 5.5',
  check: 'm4 10.5 4 4 8-9',
  close: 'm5 5 10 10M15 5 5 15',
  copy: 'M7.5 7.5h9v9h-9zM12.5 7.5v-4h-9v9h4',
  down: 'm5 7.5 5 5 5-5',
  edit: 'm4 16 .8-3.4L13.4 4a1.4 1.4 0 0 1 2 0l.6.6a1.4 1.4 0 0 1 0 2L7.4 15.2zM12 5.4 14.6 8',
  forward: 'm7.5 4.5 5.5 5.5-5.5 5.5',
  info: 'M10 2.8a7.2 7.2 0 1 0 0 14.4 7.2 7.2 0 0 0 0-14.4M10 9.3v4.2M10 6.5v.1',
  more: 'M4.5 10h.01M10 10h.01M15.5 10h.01',
  search: 'M9 3.5a5.5 5.5 0 1 0 0 11 5.5 5.5 0 0 0 0-11M13 13l3.8 3.8',
  success: 'M10 2.8a7.2 7.2 0 1 0 0 14.4 7.2 7.2 0 0 0 0-14.4m-3.2 7.4 2.3 2.3 4.2-4.7',
  trash: 'M3.5 5.5h13M8 5.5V3h4v2.5M5.2 5.5l.7 11.2h8.2l.7-11.2M8.4 8.7v4.8M11.6 8.7v4.8',
  warning: 'M10 3.2 17.6 16.5H2.4zM10 8v4M10 14.2v.1',
} as const

export type IconName = keyof typeof DRAWINGS

export const ICON_NAMES = Object.keys(DRAWINGS) as IconName[]

type IconProps = ComponentProps<'svg'> & { name: IconName; size?: number }

/** An icon in the colour of the text around it. It says nothing to screen readers: what it stands in has the name. */
export function Icon({ name, size = 20, ...props }: IconProps) {
  return (
    <svg
      viewBox="0 0 20 20"
      width={size}
      height={size}
      fill="none"
      stroke="currentColor"
      strokeWidth={name === 'more' ? 2.4 : 1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
      {...props}
    >
      <path d={DRAWINGS[name]} />
    </svg>
  )
}
