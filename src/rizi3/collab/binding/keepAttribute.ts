import type { MarkType, NodeType } from '@tiptap/pm/model'

/** The form of an optional attribute in `NodeType.attrs`. */
const OPTIONAL = { hasDefault: true, default: null, isRequired: false }

/**
 * Adds an attribute to a node or mark type of an existing schema, so that edits, moves and copies keep what a newer build
 * wrote. ProseMirror has no API for that: this writes the private `attrs` and `defaultAttrs` of the type. Check when
 * upgrading prosemirror-model.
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
    // Nodes that ProseMirror creates by itself, such as the paragraph of an emptied memo, use these.
    if (inner.defaultAttrs) inner.defaultAttrs = { ...inner.defaultAttrs, [name]: null }
    return
  }

  // y-tiptap writes a mark with all its attributes, null included. Where a newer build left this one out, it must stay
  // out.
  const create = inner.create.bind(type)
  inner.create = attrs => {
    const mark = create(attrs)
    if (mark.attrs[name] === null) delete mark.attrs[name]
    return mark
  }
}
