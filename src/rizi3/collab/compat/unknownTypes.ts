import type { Schema } from '@tiptap/pm/model'
import type * as Y from 'yjs'
import type { UnknownTypeInfo } from '../../shell/editorStore.ts'
import { markName } from '../binding/markName.ts'
import { type NewerContent, newerContentIn } from '../binding/newerContent.ts'

/** An attribute that a newer build gave to a block or mark that this one knows. */
export interface UnknownAttribute {
  node: string
  attr: string
}

/** The first type in a shared document that this build lacks. */
export function findFirstUnknownType(content: Y.XmlFragment, schema: Schema): UnknownTypeInfo | null {
  for (const found of newerContentIn(content, schema)) if (isType(found)) return nameType(found)
  return null
}

/** Every type in a shared document that this build lacks, in the order in which they come up. */
export function collectUnknownTypes(content: Y.XmlFragment, schema: Schema): UnknownTypeInfo[] {
  const types = new Map<string, UnknownTypeInfo>()
  for (const found of newerContentIn(content, schema)) {
    if (!isType(found)) continue
    const type = nameType(found)
    if (!types.has(keyOf(type))) types.set(keyOf(type), type)
  }
  return [...types.values()]
}

/** Attributes that this build doesn't know. They harm nothing: they stay where they are. */
export function collectUnknownAttributes(content: Y.XmlFragment, schema: Schema): UnknownAttribute[] {
  const attributes = new Map<string, UnknownAttribute>()
  for (const found of newerContentIn(content, schema)) {
    if (found.kind !== 'attribute') continue
    const { name: attr, owner } = found
    attributes.set(`${owner.name}.${attr}`, { node: owner.name, attr })
  }
  return [...attributes.values()]
}

function isType(found: NewerContent): found is Extract<NewerContent, UnknownTypeInfo> {
  return found.kind === 'node' || found.kind === 'mark'
}

/** A mark is stored under a key that may say more than its name. */
export function nameType({ name, kind }: UnknownTypeInfo): UnknownTypeInfo {
  return { name: kind === 'mark' ? markName(name) : name, kind }
}

function keyOf({ name, kind }: UnknownTypeInfo): string {
  return `${kind}:${name}`
}
