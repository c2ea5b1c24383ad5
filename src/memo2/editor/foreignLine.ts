import Block from 'quill/blots/block.js'

/**
 * A plain line for the elements that HTML from elsewhere is built of. The editor would take each of them for the piece
 * that has the same tag, and drop the words in it.
 */
export class ForeignLine extends Block {
  static override blotName = 'foreign-line'
  static override tagName = ['DIV', 'SECTION', 'TH']

  static override formats(): undefined {
    return undefined
  }
}
