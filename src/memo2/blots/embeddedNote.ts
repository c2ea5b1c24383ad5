/*
 * Shows another memo as a read-only card inside a memo. The value is written onto the element and
 * fills in the title at once, while the nested Quill editor is started a frame later. The text is
 * checked before it is converted, and a failure is logged and leaves the card standing.
 */
import Quill from 'quill/core.js'
import { AttributePool } from '../changeset/attributePool.ts'
import { checked } from '../changeset/pack.ts'
import { textToDelta } from '../conversion/changesetToDelta.ts'
import { linkifyMemoDelta } from '../links/linkifyDelta.ts'
import type { PadVo } from '../sync/messages.ts'
import { MemoEmbed } from './memoEmbed.ts'

interface EmbeddedNote {
  title?: string
  msgId?: string
  dataType?: string
  padVo?: PadVo
}

/** A card that shows another memo. */
export class EmbeddedNoteBlot extends MemoEmbed {
  static override blotName = 'embedded-editor'
  static override tagName = 'DIV'
  static override className = 'embedded-note'

  static override create(value: EmbeddedNote): HTMLElement {
    const node = super.create(value)
    const { title = '', msgId = '', dataType = '', padVo } = value ?? {}
    this.remember(node, value)
    node.innerHTML = `<div class="is-note" contenteditable="false">
      <div class="tag nested-type" nested-type="msg.type.note">
        <h3 class="title"></h3>
        <div class="embedded-editor-container"></div>
      </div>
    </div>`
    const card = node.querySelector('.is-note')!
    card.id = String(msgId)
    card.setAttribute('data-type', String(dataType))
    card.querySelector('.title')!.textContent = String(title)
    // Runs after this method has returned, when the embed has moved these children into its
    // content node. The container is therefore looked up again from the outer node.
    requestAnimationFrame(() => initializeChildEditor(node, padVo))
    return node
  }
}

function initializeChildEditor(node: HTMLElement, padVo?: PadVo) {
  const container = node.querySelector<HTMLElement>('.embedded-editor-container')
  if (!container) return console.error('Container not found for embedded editor')
  const editor = new Quill(container, { readOnly: true, modules: { history: false, uploader: false } })
  try {
    // Without a text the card keeps its title above an empty editor.
    if (!padVo?.atext) return
    const { text, attribs } = padVo.atext
    // A whole text is tested as a change that inserts it into nothing: "ab\n" with "|1+3" becomes
    // "Z:0>3|1+3$ab\n". A mismatch throws into the catch below, before any contents are set.
    checked(`Z:0>${text.length.toString(36)}${attribs}$${text}`)
    const contents = textToDelta(padVo.atext, new AttributePool(padVo.apool))
    editor.setContents(linkifyMemoDelta(contents), 'silent')
  } catch (error) {
    console.error('Error initializing embedded editor content:', error)
  }
}
