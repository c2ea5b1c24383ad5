/*
 * Plays two people at once on one memo and checks that nobody's words get lost. `Office` holds the
 * pad that stands for the server, two `Phone`s with real editor pages, and the bridge through
 * which those pages report and save. For 60 steps a random phone types, runs a command, reconnects
 * or is opened anew, while the network drops and delays what it carries. Then the network is
 * mended, and both editors must equal the pad. One seeded `random` makes every choice, so a seed
 * names a whole run.
 */
import 'quill/dist/quill.core.css'
import './page.css'
import Delta from 'quill-delta'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Pad, type PadMessage, type UserChange } from '../../devhost/services/oldMemos/pad.ts'
import type { NativeRequest, PageBridge } from '../bridge/messages.ts'
import { AttributePool } from './changeset/attributePool.ts'
import { textToDelta } from './conversion/changesetToDelta.ts'
import { linkifyMemoDelta } from './links/linkifyDelta.ts'
import { MemoPage } from './memoPage.ts'
import { handleMemoNativeMessage } from './nativeCommands.ts'
import { setMemoFormData } from './setMemoFormData.ts'
import type { PadVo, SaveRequest } from './sync/messages.ts'
import { randomFrom, seeds } from './testing/random.ts'

beforeEach(() => {
  // Time moves only when the test advances it, so the network's delays cost no real waiting and
  // run out in the order that the seed gives.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  for (const kind of ['log', 'warn'] as const) vi.spyOn(console, kind).mockReturnValue()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

type Random = (below: number) => number

/** A copy as it comes out of a message. */
const sent = <T>(value: T): T => JSON.parse(JSON.stringify(value)) as T

/** A phone with the memo open: the page, and the app that keeps the page's last report. */
class Phone {
  page!: MemoPage
  report?: PadVo

  constructor(padVo: PadVo) {
    this.open(padVo)
  }

  open(padVo: PadVo) {
    // The old page leaves the document first, so a phone never shows two editors.
    this.close()
    this.page = new MemoPage(
      document.body.appendChild(document.createElement('div')),
      document.createElement('div'),
    )
    // The page gets its own copy: edits there must not reach the pad's answer or the kept report
    // through a shared object.
    setMemoFormData(this.page, { id: 'memo', version: 2, padVo: sent(padVo) })
  }

  close() {
    this.page?.container.remove()
  }

  /** Puts the caret somewhere, or selects from there to somewhere else. */
  select(random: Random) {
    const { root } = this.page.editor
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
    const texts: Text[] = []
    while (walker.nextNode()) {
      // Text inside parts that can't be edited is no place for a caret, so it is left out.
      if (walker.currentNode.parentElement!.isContentEditable) texts.push(walker.currentNode as Text)
    }
    const place = () => {
      const text = texts[random(texts.length)]
      // One more than the length, so that the caret can also stand behind the last character:
      // "abc" has the places 0 to 3.
      return [text, random(text.data.length + 1)] as const
    }
    root.focus()
    // Without any text there is nothing to choose from: `random(0)` would give NaN.
    if (!texts.length) return
    const start = place()
    // Four times in five both ends are the same place, a plain caret. Otherwise the second place
    // may lie before the first, which selects backwards.
    document.getSelection()!.setBaseAndExtent(...start, ...(random(5) ? start : place()))
  }

  press(key: string) {
    const { root } = this.page.editor
    // A dispatched event has no default action of its own. When no listener cancels it, the
    // matching `execCommand` below does what the browser would do for a real key. Tab has no entry
    // there, so it does something only if the page takes it.
    const isTaken = !root.dispatchEvent(new KeyboardEvent('keydown', { key, ...EVENT }))
    if (isTaken) return
    const edit = EDITS[key]
    if (edit) document.execCommand(edit)
    else if (key.length === 1) this.write(key)
  }

  private write(data: string) {
    // An event made by a script names no target ranges unless it is given them. A selection must
    // exist by now, as `getRangeAt(0)` throws without one.
    const targetRanges = [new StaticRange(document.getSelection()!.getRangeAt(0))]
    const event = new InputEvent('beforeinput', { inputType: 'insertText', data, targetRanges, ...EVENT })
    if (this.page.editor.root.dispatchEvent(event)) document.execCommand('insertText', false, data)
  }
}

const EVENT = { bubbles: true, cancelable: true }
const EDITS: Readonly<Record<string, string>> = {
  Backspace: 'delete',
  Delete: 'forwardDelete',
  Enter: 'insertParagraph',
}

/** Two phones and the memo's server, with a network between them that loses and delays until it is mended. */
class Office {
  readonly pad = new Pad({ padId: 'pad', pool: { numToAttrib: {}, nextNum: 0 }, revisions: [] })
  readonly phones = [new Phone(this.pad.open()), new Phone(this.pad.open())]
  isBroken = true

  constructor(readonly random: Random) {
    // None for a page that was left: nobody hears it any more.
    const phoneOf = (change: { uniqueId?: string }) =>
      this.phones.find(({ page }) => page.sync.state.uniqueId === change.uniqueId)
    // Both pages live in one window and share this bridge, so a message is matched to its phone by
    // the `uniqueId` in it.
    const bridge: Pick<PageBridge, 'sendMessage' | 'sendResponse' | 'request'> = {
      sendMessage({ cmdId, params }: NativeRequest) {
        if (cmdId === 3080) params!.complete!({ code: 0, data: {} })
        if (cmdId !== 3011) return
        const padVo = sent(params!.padVo) as PadVo
        const phone = phoneOf(padVo)
        if (phone) phone.report = padVo
      },
      sendResponse() {},
      request: options => {
        // Copied when it is sent: what arrives later is the change as it was then, whatever the
        // page does in the meantime.
        const { userChange } = sent(options!.data) as SaveRequest
        const phone = phoneOf(userChange)
        if (phone) this.save(phone, userChange)
      },
    }
    window.vesk = bridge as PageBridge
  }

  private carry(deliver: () => void) {
    // While broken, one delivery in five is lost and the others take up to 899 ms, so they can
    // overtake each other. Once mended, each takes 1 ms and they arrive in the order they were
    // sent.
    if (this.isBroken && this.random(5) === 0) return
    setTimeout(deliver, this.isBroken ? this.random(900) : 1)
  }

  private save(sender: Phone, change: UserChange) {
    // The page is noted when it sends. If the phone is opened anew before the answer, the answer
    // still belongs to the old page, and `tell` drops it.
    const { page } = sender
    this.carry(() => {
      // Noted before the commit, so that `since` gives the other phone just what this commit
      // added.
      const before = this.pad.head
      this.tell(page, this.pad.commit(change))
      for (const phone of this.phones) if (phone !== sender) this.tell(phone.page, this.pad.since(before))
    })
  }

  private tell(page: MemoPage, messages: PadMessage[]) {
    const isOpen = () => this.phones.some(phone => phone.page === page)
    // Every message travels alone, so one answer can arrive in part or out of order. Whether the
    // page is still open is asked on arrival, not on sending.
    for (const message of messages) this.carry(() => isOpen() && page.receive(sent(message)))
  }

  reconnect({ page }: Phone) {
    // This only sends the missed messages off; `resume` runs before the first of them arrives.
    this.tell(page, this.pad.since(page.sync.state.baseRev))
    page.sync.resume()
  }
}

const FORMATS = [3018, 3019, 3020, 3021, 3022, 3023, 3030, 3031, 3032, 3033, 3040, 3041, 3042, 3043, 3044]
const LINES = [3050, 3051, 3052, 3055]
const INSERTIONS = [3053, 3054, 3060, 3092, 3093]
const COMMANDS = [...FORMATS, ...LINES, ...INSERTIONS, 3045, 3046, 3047]
const KEYS = ['Backspace', 'Backspace', 'Delete', 'Enter', 'Tab']

/**
 * Step 0 writes U+4E00 and step 59 U+4E3B, so all markers fall into this range. Without a match
 * the set is empty.
 */
const markersIn = (text: string) => new Set(text.match(/[\u4e00-\u4eff]/g))
/**
 * Sorted, so that lists from different sources can be compared. Duplicates in a list stay in it.
 */
const without = (markers: Iterable<string>, others: Set<string>) =>
  [...markers].filter(each => !others.has(each)).sort()

/** The markers that must be in the memo in the end, and those that undoing or a command may have brought or taken. */
interface Written {
  markers: Set<string>
  unsure: Set<string>
}

/**
 * Does one thing on the phone and keeps the books by comparing the markers before and after it. A
 * key press has a known effect, so it changes `markers`; a command's effect isn't predicted, so
 * whatever it changes becomes unsure.
 */
function actAtRandom(phone: Phone, random: Random, marker: string, { markers, unsure }: Written) {
  const { editor } = phone.page
  phone.select(random)
  // Takes changes of the DOM into the editor now instead of when its observer fires, so that
  // `getText` is current.
  editor.update()
  const before = markersIn(editor.getText())
  if (random(3) === 0) {
    const params = {
      index: random(3),
      type: random(2),
      textColor: ['#ff0000', ''][random(2)],
      textBgColor: ['#00ff00', ''][random(2)],
      files: [{ fileType: 2 + random(4), fileName: 'plan' }],
    }
    const cmdId = COMMANDS[random(COMMANDS.length)]
    handleMemoNativeMessage(phone.page, { id: 'any', type: 0, cmdId, params })
    const after = markersIn(editor.getText())
    for (const changed of [...without(before, after), ...without(after, before)]) unsure.add(changed)
    return
  }
  const key = random(5) < 2 ? KEYS[random(KEYS.length)] : marker
  phone.press(key)
  editor.update()
  if (key === marker) markers.add(marker)
  // Typing over a selection deletes too, so this runs after either kind of key. The new marker
  // can't be hit, as it wasn't there before.
  for (const deleted of without(before, markersIn(editor.getText()))) markers.delete(deleted)
}

test.each(seeds(3))('two editors end with the server’s memo, whatever people do (%i)', async seed => {
  const random = randomFrom(seed)
  const office = new Office(random)
  const written: Written = { markers: new Set(), unsure: new Set() }
  for (let step = 0; step < 60; step++) {
    const phone = office.phones[random(2)]
    const event = random(20)
    if (event === 0) {
      phone.page.sync.flush()
      // Opens from the last report, as an app would that lost its page. Without a report the page
      // stays as it is.
      if (phone.report) phone.open(phone.report)
    } else if (event === 1) office.reconnect(phone)
    else actAtRandom(phone, random, String.fromCodePoint(0x4e00 + step), written)
    // Shorter than the longest delay of the network, so messages of several steps are under way
    // together.
    await vi.advanceTimersByTimeAsync(random(400))
  }

  office.isBroken = false
  // What a page catches up on can set off further saves, so asking once might not be enough.
  for (let round = 0; round < 6; round++) {
    for (const phone of office.phones) office.reconnect(phone)
    await vi.advanceTimersByTimeAsync(4000)
  }

  const { atext, apool } = office.pad.open()
  // The pad's text takes the way of conversion and links, so it can be compared with what an
  // editor holds.
  const memo = linkifyMemoDelta(textToDelta(atext, new AttributePool(apool)))
  for (const { page } of office.phones) {
    expect(memo.diff(new Delta(sent(page.editor.getContents().ops))).ops).toEqual([])
  }
  const found = atext.text.match(/[\u4e00-\u4eff]/g) ?? []
  // `found` is a list and not a set: a marker that was saved twice fails here just as a lost one
  // does.
  expect(without(found, written.unsure)).toEqual(without(written.markers, written.unsure))
  for (const phone of office.phones) phone.close()
})
