import type { ComponentProps } from 'react'

/** Every icon of the editor, drawn in strokes on a field of 20 by 20. Each area adds its own here. */
const DRAWINGS = {
  add: 'M10 4v12M4 10h12',
  'align-center': 'M3.5 5h13M6 10h8M4.5 15h11',
  'align-left': 'M3.5 5h13M3.5 10h8M3.5 15h11',
  'align-right': 'M3.5 5h13M8.5 10h8M5.5 15h11',
  back: 'M12.5 4.5 7 10l5.5 5.5',
  bold: 'M6 3.8h4.6a3 3 0 0 1 0 6H6zM6 9.8h5.4a3.2 3.2 0 0 1 0 6.4H6z',
  'bullet-list': 'M8 5h9M8 10h9M8 15h9M4 5h.01M4 10h.01M4 15h.01',
  check: 'm4 10.5 4 4 8-9',
  close: 'm5 5 10 10M15 5 5 15',
  code: 'm6.5 6-4 4 4 4M13.5 6l4 4-4 4M11.3 4.5l-2.6 11',
  copy: 'M7.5 7.5h9v9h-9zM12.5 7.5v-4h-9v9h4',
  divider: 'M3 10h14M6 5h8M6 15h8',
  down: 'm5 7.5 5 5 5-5',
  edit: 'm4 16 .8-3.4L13.4 4a1.4 1.4 0 0 1 2 0l.6.6a1.4 1.4 0 0 1 0 2L7.4 15.2zM12 5.4 14.6 8',
  forward: 'm7.5 4.5 5.5 5.5-5.5 5.5',
  'heading-1': 'M3 4.5v11M10 4.5v11M3 10h7M13.5 10l2.5-1.7v7.2',
  'heading-2': 'M3 4.5v11M10 4.5v11M3 10h7M13 10.2c.3-2.6 4-2.4 4 0 0 1.7-4 2.9-4 5.3h4.2',
  'heading-3': 'M3 4.5v11M10 4.5v11M3 10h7M13.2 8.5h3.8l-2.3 2.7c3.3.1 3.1 4.3.2 4.3-1 0-1.7-.5-2-1.3',
  'heading-4': 'M3 4.5v11M10 4.5v11M3 10h7M16.3 15.5V8.5L13 13.5h4.6',
  highlight: 'm6 12.5 7.3-8.6 3 2.6-7.3 8.6-3.8.8zM3.5 17.5h13',
  indent: 'M3.5 4.5h13M9.5 8.2h7M9.5 11.8h7M3.5 15.5h13M3.5 7.8 6 10l-2.5 2.2',
  info: 'M10 2.8a7.2 7.2 0 1 0 0 14.4 7.2 7.2 0 0 0 0-14.4M10 9.3v4.2M10 6.5v.1',
  italic: 'M8.5 4h6M5.5 16h6M11.8 4 8.2 16',
  more: 'M4.5 10h.01M10 10h.01M15.5 10h.01',
  'numbered-list':
    'M8.5 5h8.5M8.5 10h8.5M8.5 15h8.5M3 4l1.3-.8V7M3 12.8c.2-1.4 2.3-1.3 2.3 0 0 1-2.3 1.7-2.3 3.2h2.5',
  quote: 'M8.5 6C6 6.5 4.5 8.3 4.5 11v3h4v-4h-2M16 6c-2.5.5-4 2.3-4 5v3h4v-4h-2',
  outdent: 'M3.5 4.5h13M9.5 8.2h7M9.5 11.8h7M3.5 15.5h13M6 7.8 3.5 10 6 12.2',
  redo: 'M13 4.5 16.5 8 13 11.5M16.5 8H8a4 4 0 0 0 0 8h3',
  search: 'M9 3.5a5.5 5.5 0 1 0 0 11 5.5 5.5 0 0 0 0-11M13 13l3.8 3.8',
  strikethrough:
    'M3.5 10h13M14 6.5C13.5 4.8 12 4 10 4 7.8 4 6.2 5 6.2 6.9c0 1.4.9 2.3 2.3 3.1M6 13.3C6.5 15.2 8 16 10.1 16c2.3 0 3.9-1.1 3.9-3 0-1.3-.7-2.3-1.8-3',
  success: 'M10 2.8a7.2 7.2 0 1 0 0 14.4 7.2 7.2 0 0 0 0-14.4m-3.2 7.4 2.3 2.3 4.2-4.7',
  table: 'M3.5 4.5h13v11h-13zM3.5 8.5h13M8 4.5v11M12.5 8.5v7',
  'task-list': 'M3.2 3.5h4v4h-4zM3.2 12.5h4v4h-4zM10 5.5h7M10 14.5h7M4.2 5.6l.8.8 1.6-2',
  text: 'M4.5 6V4.5h11V6M10 4.5v11M8 15.5h4',
  'text-color': 'M5.5 13 10 3.5 14.5 13M7 10h6M3.5 17h13',
  trash: 'M3.5 5.5h13M8 5.5V3h4v2.5M5.2 5.5l.7 11.2h8.2l.7-11.2M8.4 8.7v4.8M11.6 8.7v4.8',
  underline: 'M5.5 3.5v5.7a4.5 4.5 0 0 0 9 0V3.5M4.5 16.8h11',
  undo: 'M7 4.5 3.5 8 7 11.5M3.5 8H12a4 4 0 0 1 0 8H9',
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
