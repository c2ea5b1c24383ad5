import type { Attributes } from '@tiptap/core'

/** `kind` as in ProseMirror's `validate`, where the fallback doesn't tell it. */
type Field = readonly [name: string, fallback?: unknown, read?: (text: string) => unknown, kind?: string]

/** Hosts name the type of an object by a number or a text, and get it back as it was. */
export const OBJECT_TYPE = 'number|string|null'

/** Attributes of a node type that HTML carries under other names: `{ fileName: ['data-file-name', ''] }`. */
export function dataAttributes(fields: Readonly<Record<string, Field>>): Attributes {
  return Object.fromEntries(
    Object.entries(fields).map(
      ([attribute, [name, fallback = null, read = (text: string) => text, kind]]) => [
        attribute,
        {
          default: fallback,
          ...(kind && { validate: kind }),
          parseHTML: (element: HTMLElement) => {
            const text = element.getAttribute(name)
            return text === null ? null : read(text)
          },
          renderHTML: ({ [attribute]: value }: Record<string, unknown>) =>
            value === null || value === undefined ? {} : { [name]: String(value) },
        },
      ],
    ),
  )
}

/** Reads a number, or the fallback where there is none. */
export const numberOr =
  (fallback: number | null) =>
  (text: string): number | null => {
    const number = Number(text)
    return Number.isFinite(number) ? number : fallback
  }
