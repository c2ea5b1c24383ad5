import { AttributePool } from './attributePool.ts'
import { pack, unpack } from './pack.ts'

/** The same changeset with its attribute numbers moved from one pool to another. */
export function moveToPool(changeset: string, from: AttributePool, to: AttributePool): string {
  const change = unpack(changeset)
  return pack({
    ...change,
    operations: change.operations.map(operation => ({
      ...operation,
      attribs: operation.attribs && to.write(from.entries(operation.attribs)),
    })),
  })
}

/** A changeset with a pool of only the attributes that it uses. */
export function prepareForWire(changeset: string, pool: AttributePool) {
  const apool = new AttributePool()
  return { changeset: moveToPool(changeset, pool, apool), apool: apool.toWire() }
}
