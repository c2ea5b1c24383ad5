/**
 * Gives a text field the rows that its text needs, for browsers without `field-sizing`. The others ignore them. With an arrow
 * function as `ref`, React calls it after every change.
 */
export function showAllLines(field: HTMLTextAreaElement | null) {
  // The styles allow no greater height.
  while (field && field.scrollHeight > field.clientHeight && field.rows < 12) field.rows++
}
