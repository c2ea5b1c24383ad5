import type { OutlineHeading } from './outlineHeadings.ts'

export interface OutlineTreeNode {
  heading: OutlineHeading
  children: OutlineTreeNode[]
}

interface OutlineRow {
  node: OutlineTreeNode
  depth: number
}

/** Puts each heading below the nearest larger one above it. */
export function buildOutlineTree(headings: readonly OutlineHeading[]): OutlineTreeNode[] {
  const roots: OutlineTreeNode[] = []
  const open: OutlineTreeNode[] = []
  for (const heading of headings) {
    const node: OutlineTreeNode = { heading, children: [] }
    while (open.length && open.at(-1)!.heading.level >= heading.level) open.pop()
    const siblings = open.at(-1)?.children ?? roots
    siblings.push(node)
    open.push(node)
  }
  return roots
}

/** The rows that show while these headings are expanded. */
export function flattenOutlineTree(
  nodes: readonly OutlineTreeNode[],
  expanded: { has(id: string): boolean },
  depth = 0,
): OutlineRow[] {
  return nodes.flatMap(node => [
    { node, depth },
    ...(expanded.has(node.heading.id) ? flattenOutlineTree(node.children, expanded, depth + 1) : []),
  ])
}

/** The ids of the headings around one, outermost first; null when it isn't there. */
export function findOutlineAncestors(nodes: readonly OutlineTreeNode[], id: string): string[] | null {
  for (const { heading, children } of nodes) {
    if (heading.id === id) return []
    const inner = findOutlineAncestors(children, id)
    if (inner) return [heading.id, ...inner]
  }
  return null
}
