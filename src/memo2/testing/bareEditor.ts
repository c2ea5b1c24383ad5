import 'quill/dist/quill.core.css'
import Quill from 'quill/core.js'
import Delta from 'quill-delta'
import '../editor/createEditor.ts'

declare global {
  interface Window {
    /** Quill alone, for measurements beside the page. */
    bare: Quill
    contents: Delta
  }
}

window.bare = new Quill(document.body.appendChild(document.createElement('div')))
window.contents = new Delta()
