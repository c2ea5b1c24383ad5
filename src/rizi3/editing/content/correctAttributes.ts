import { Extension } from '@tiptap/core'
import type { Attrs, MarkType, NodeType, Schema } from '@tiptap/pm/model'

interface Attribute {
  default: unknown
  validate?: (value: unknown) => void
}

/**
 * Corrects attributes of the wrong kind wherever the schema builds nodes and marks: from the shared document, from JSON
 * and in undo steps. Node views rely on their types, and one that throws stops the whole memo. Nothing is written back
 * before somebody edits the block.
 *
 * An attribute's kind is that of its `validate`, else that of its default, and text where that is null. ProseMirror has
 * no API for this: it replaces the private `NodeType.computeAttrs`. Check when upgrading prosemirror-model.
 */
export const CorrectAttributes = Extension.create({
  name: 'correctAttributes',
  onBeforeCreate() {
    correctAttributes(this.editor.schema)
  },
})

function correctAttributes(schema: Schema) {
  for (const type of Object.values(schema.nodes)) {
    const inner = type as unknown as { computeAttrs(attrs: Attrs | null): Attrs }
    const computeAttrs = inner.computeAttrs.bind(type)
    inner.computeAttrs = attrs => computeAttrs(corrected(type, attrs))
  }
  for (const type of Object.values(schema.marks)) {
    const create = type.create.bind(type)
    type.create = attrs => create(corrected(type, attrs))
  }
}

/** The very same attributes when all of them are right. */
function corrected(type: NodeType | MarkType, given: Attrs | null | undefined): Attrs | null {
  if (!given) return null
  const { attrs: declared } = type as unknown as { attrs: Record<string, Attribute> }
  let result: Record<string, unknown> | null = null
  for (const name in given) {
    const attribute = declared[name]
    if (!attribute || given[name] === undefined || isValid(attribute, given[name])) continue
    result ??= { ...given }
    result[name] = inOtherForm(given[name]).find(value => isValid(attribute, value)) ?? attribute.default
  }
  return result ?? given
}

function isValid({ default: fallback, validate }: Attribute, value: unknown): boolean {
  if (value === fallback) return true
  if (typeof value === 'number' ? !Number.isFinite(value) : !isPlain(value)) return false
  if (!validate) return typeof value === (fallback === null ? 'string' : typeof fallback) && value !== null
  try {
    validate(value)
    return true
  } catch {
    return false
  }
}

/** A Y.Map or another class is no value: ProseMirror compares and copies attributes as JSON. */
function isPlain(value: unknown): boolean {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return true
  const prototype = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

/** 42 where text belongs, and "42" where a number does. */
function inOtherForm(value: unknown): unknown[] {
  if (typeof value === 'number' || typeof value === 'boolean') return [String(value)]
  if (typeof value !== 'string') return []
  try {
    return [JSON.parse(value)]
  } catch {
    return []
  }
}
