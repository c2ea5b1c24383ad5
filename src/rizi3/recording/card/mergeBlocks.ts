import type { JSONContent } from '@tiptap/core'

/**
 * Merges two versions of a document that both come from `base`, by top-level blocks. The own version wins in the blocks
 * that it changed; everything else comes from the other one.
 */
export function mergeBlocks(base: JSONContent, own: JSONContent, other: JSONContent): JSONContent {
  const [before, mine, theirs] = [base, own, other].map(({ content = [] }) =>
    content.map(block => JSON.stringify(block)),
  )
  const inMine = commonBlocks(before, mine)
  const inTheirs = commonBlocks(before, theirs)
  const merged: string[] = []
  let [atBase, atMine, atTheirs] = [0, 0, 0]
  for (let index = 0; index <= before.length; index++) {
    // Blocks that both have left alone part the document into pieces.
    const isEnd = index === before.length
    const [nextMine, nextTheirs] = isEnd ? [mine.length, theirs.length] : [inMine[index], inTheirs[index]]
    if (nextMine === undefined || nextTheirs === undefined) continue
    merged.push(
      ...mergePiece(
        before.slice(atBase, index),
        mine.slice(atMine, nextMine),
        theirs.slice(atTheirs, nextTheirs),
      ),
    )
    if (!isEnd) merged.push(before[index])
    atBase = index + 1
    atMine = nextMine + 1
    atTheirs = nextTheirs + 1
  }
  return { ...other, content: merged.map(block => JSON.parse(block) as JSONContent) }
}

function mergePiece(before: string[], mine: string[], theirs: string[]): string[] {
  const isSame = (one: string[], two: string[]) => one.join('\n') === two.join('\n')
  if (isSame(before, mine) || isSame(mine, theirs)) return theirs
  if (isSame(before, theirs)) return mine
  // Both wrote here: their versions of the old blocks give way, what they have added stays.
  const replaced = before.filter(block => !theirs.includes(block)).length
  return [...mine, ...theirs.filter(block => !before.includes(block)).slice(replaced)]
}

/** For each block of the first list its place in the second, where both have it in the same order. */
function commonBlocks(one: string[], two: string[]): (number | undefined)[] {
  const lengths = Array.from({ length: one.length + 1 }, () => new Uint16Array(two.length + 1))
  for (let row = one.length - 1; row >= 0; row--)
    for (let column = two.length - 1; column >= 0; column--)
      lengths[row][column] =
        one[row] === two[column]
          ? lengths[row + 1][column + 1] + 1
          : Math.max(lengths[row + 1][column], lengths[row][column + 1])
  const places: (number | undefined)[] = new Array(one.length).fill(undefined)
  for (let row = 0, column = 0; row < one.length && column < two.length; ) {
    if (one[row] === two[column]) places[row++] = column++
    else if (lengths[row + 1][column] >= lengths[row][column + 1]) row++
    else column++
  }
  return places
}
