/** Whether a cut at this place would part the two halves of an emoji or a rare character, neither of which is valid text. */
export function cutsLetter(text: string, place: number): boolean {
  return (text.codePointAt(place - 1) ?? 0) > 0xffff
}
