import type Scroll from 'quill/blots/scroll.js'
import List from 'quill/formats/list.js'

/** An item of a list. What a tap on its check box does stands elsewhere. */
export class TodoListItem extends List {
  constructor(scroll: Scroll, node: HTMLElement) {
    super(scroll, node)
    // The editor's own box toggles at the first touch, before anybody knows whether the finger only scrolls.
    this.attachUI(document.createElement('span'))
  }
}
