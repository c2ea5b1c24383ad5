import type { MarkType, NodeType } from '@tiptap/pm/model'

/** How the schema stores an attribute that may be missing. */
const OPTIONAL = { hasDefault: true, default: null, isRequired: false }

/**
 * Lets nodes or marks of a type carry an attribute that the schema doesn't declare, wherever they are moved or copied to.
 * The editing framework has no way to declare attributes later, so this reaches into how it keeps them.
 */
export function keepAttribute(type: NodeType | MarkType, name: string) {
  const inner = type as unknown as {
    attrs: Record<string, typeof OPTIONAL>
    defaultAttrs: Record<string, unknown> | null
    create(attrs: object | null): { attrs: Record<string, unknown> }
  }
  if (name in inner.attrs) return
  inner.attrs[name] = OPTIONAL
  if (!('rank' in type)) {
    // What the framework makes by itself, as the empty line in an emptied memo, would differ from what others see there.
    if (inner.defaultAttrs) inner.defaultAttrs = { ...inner.defaultAttrs, [name]: null }
    return
  }

  // A mark is written to the shared text with all its attributes, the empty ones too. Where a newer build left this one
  // out, it must stay out.
  const create = inner.create.bind(type)
  inner.create = attrs => {
    const mark = create(attrs)
    if (mark.attrs[name] === null) delete mark.attrs[name]
    return mark
  }
}
