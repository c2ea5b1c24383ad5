const GAP = 2
const UNMEASURED = 100

/** Which tabs a strip shows. The active one is always among them. */
export function fitViewTabs(
  ids: readonly string[],
  activeId: string,
  widths: readonly (number | undefined)[],
  available: number,
  overflowWidth: number,
  extraWidth: number,
): { ids: readonly string[]; overflow: boolean } {
  const widthOf = (taken: readonly string[]) =>
    taken.reduce((sum, id) => sum + (widths[ids.indexOf(id)] ?? UNMEASURED), 0) +
    GAP * Math.max(0, taken.length - 1)
  if (widthOf(ids) + (extraWidth && extraWidth + GAP) <= available) return { ids, overflow: false }

  const budget = Math.max(0, available - overflowWidth - GAP)
  let taken: string[] = []
  for (const id of ids) {
    if (widthOf([...taken, id]) > budget) break
    taken.push(id)
  }
  if (ids.includes(activeId) && !taken.includes(activeId)) taken = [...taken.slice(0, -1), activeId]
  while (taken.length > 1 && widthOf(taken) > budget) {
    const last = taken.findLastIndex(id => id !== activeId)
    taken.splice(last, 1)
  }
  return { ids: taken, overflow: taken.length < ids.length }
}
