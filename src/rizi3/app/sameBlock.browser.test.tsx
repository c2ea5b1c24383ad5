import type { Editor } from '@tiptap/core'
import { createRef, Suspense } from 'react'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { alignCard } from '../blocks/cards/alignCard.ts'
import { dispatchCardToolbarAction, findCardById } from '../blocks/cards/cardElement.ts'
import { useInlineDiagram } from '../blocks/diagrams/card/inlineDiagram.ts'
import { readCodeDiagramSidecar } from '../blocks/diagrams/source/sidecar.ts'
import { FormulaEditor } from '../blocks/math/FormulaEditor.tsx'
import { editFormula } from '../blocks/math/formulaEditing.ts'
import { MindMapEditor } from '../blocks/mindMap/MindMapEditor.tsx'
import { useMindMapEditor } from '../blocks/mindMap/mindMapEditing.ts'
import { undoManagerOf } from '../collab/binding/undoManager.ts'
import { beforeLeaving } from '../editing/focus/beforeLeaving.ts'
import type { findBlock } from '../editing/yjs/relativePositions.ts'
import { getEditorSharedDoc } from '../editing/yjs/sharedDocument.ts'
import { updateHostProps } from '../shell/config/hostConfiguration.ts'
import { openSharedMemo } from '../testing/testMemo.ts'
import { MemoContent } from './layout/MemoContent.tsx'

/** Something that people write or set in a block. */
interface Part {
  /** Begins to write the value as a user does. The returned function ends that, like "Done" or a click elsewhere. */
  write(memo: Editor, value: string): Promise<() => unknown>
  read(memo: Editor): unknown
  /** What Anna and Mei choose. One choice counts. Without choices both write a text, and both texts stay. */
  choices?: [anna: string, mei: string]
  /** A known limit: of two texts that are saved before the pages hear of each other, Yjs keeps one. */
  keepsOneOfTwoUnheard?: boolean
}

/** Each part of a block is changed by one person while another changes the same part, or any other one. */
const BLOCKS: Record<string, { attrs: object; parts: Record<string, Part> }> = {
  image: {
    attrs: { src: 'data:,', desc: 'old' },
    parts: {
      caption: caption(),
      width: choice('width', ['300', '400']),
      align: choice('align', ['center', 'right'], alignCard),
    },
  },
  video: { attrs: { url: 'https://files.orvik.com/a.mp4' }, parts: { caption: caption() } },
  codeBlock: {
    attrs: {},
    parts: { language: choice('language', ['python', 'css']), text: text() },
  },
  heading: {
    attrs: { level: 1 },
    parts: {
      level: choice('level', ['2', '3'], setNumber('level')),
      align: choice('textAlign', ['center', 'right']),
      text: text(),
    },
  },
  katex: { attrs: { text: 'x' }, parts: { formula: formula() } },
  katexBlock: { attrs: { text: 'x' }, parts: { formula: formula() } },
  date: { attrs: { timestamp: '1' }, parts: { day: choice('timestamp', ['2', '3']) } },
  messageLinkBlot: { attrs: {}, parts: { look: choice('displayMode', ['card', 'title']) } },
  subpageIndex: { attrs: {}, parts: { levels: choice('maxDepth', ['2', '3'], setNumber('maxDepth')) } },
  mindMap: {
    attrs: {},
    parts: {
      caption: caption(),
      topics: {
        read: memo => JSON.stringify(attribute('data')(memo)),
        keepsOneOfTwoUnheard: true,
        async write(memo, value) {
          await runOnCard(memo, 'edit')
          const adding = '.mind-map-window [aria-label="Add a topic below"]:enabled'
          const add = () => document.querySelector<HTMLElement>(adding)
          await expect.poll(add).not.toBeNull()
          add()!.click()
          await userEvent.keyboard(value)
          return () => pressLast('.mind-map-window header > :last-child')
        },
      },
    },
  },
  codeDiagram: {
    attrs: { src: 'A', languageType: 'plantuml' },
    parts: {
      caption: caption(),
      source: {
        read: memo => readCodeDiagramSidecar(getEditorSharedDoc(memo)!, 'block')?.src ?? '',
        async write(memo, value) {
          await runOnCard(memo, 'edit')
          await expect.poll(() => document.activeElement?.className).toContain('diagram-code-textarea')
          await userEvent.keyboard(`${value} `)
          return () => pressLast('.diagram-card.is-editing button', memo.view.dom)
        },
      },
    },
  },
}

function find({ state }: Editor) {
  let found: ReturnType<typeof findBlock> = null
  state.doc.descendants((node, position) => {
    if (node.attrs.id === 'block') found = { node, position }
  })
  return found as ReturnType<typeof findBlock>
}

function attribute(name: string) {
  return (memo: Editor) => find(memo)?.node.attrs[name]
}

function text(): Part {
  return {
    read: memo => find(memo)?.node.textContent,
    async write(memo, value) {
      memo.commands.insertContentAt(find(memo)!.position + 1, `${value} `)
      return () => {}
    },
  }
}

function formula(): Part {
  return {
    read: attribute('text'),
    keepsOneOfTwoUnheard: true,
    async write(memo, value) {
      const { position } = find(memo)!
      editFormula(memo, position, memo.view.nodeDOM(position) as Element)
      const field = () => document.querySelector('.formula-form textarea')
      await expect.poll(field).not.toBeNull()
      await userEvent.fill(field()!, `x + ${value}`)
      return () => pressLast('.formula-form button')
    },
  }
}

function choice(
  name: string,
  choices: [anna: string, mei: string],
  set = (memo: Editor, position: number, value: string) =>
    memo.view.dispatch(memo.state.tr.setNodeAttribute(position, name, value)),
): Part {
  return {
    choices,
    read: attribute(name),
    write: async (memo, value) => () => set(memo, find(memo)!.position, value),
  }
}

function setNumber(name: string) {
  return (memo: Editor, position: number, value: string) =>
    memo.view.dispatch(memo.state.tr.setNodeAttribute(position, name, Number(value)))
}

function caption(): Part {
  return {
    read: attribute('desc'),
    async write(memo, value) {
      await runOnCard(memo, 'caption')
      await userEvent.keyboard(` ${value}`)
      return () => userEvent.keyboard('{Escape}')
    },
  }
}

async function runOnCard(memo: Editor, action: string) {
  const { type } = find(memo)!.node
  const card = () => findCardById(memo, 'block', type.name)?.element
  await expect.poll(() => card()?.dataset.blockToolbarActions).toContain(action)
  dispatchCardToolbarAction(card()!, action)
}

/** Presses a button that goes away with what it closes. */
async function pressLast(button: string, place: ParentNode = document) {
  place.querySelector<HTMLElement>(button)!.click()
  await expect.poll(() => place.querySelector(button)).toBeNull()
}

beforeEach(() => updateHostProps({ device: 'PC' }))
afterEach(() => {
  useInlineDiagram.setState({ id: null })
  useMindMapEditor.setState({ map: null })
  document.body.replaceChildren()
})

async function openBlock(type: string, attrs: object) {
  const { editors, copies, synchronise } = openSharedMemo(2, '<p>above</p><p>below</p>')
  const [anna, mei] = editors
  await render(
    <Suspense>
      <MemoContent editor={anna} ref={createRef()} />
      <MemoContent editor={mei} ref={createRef()} />
      <FormulaEditor />
      <MindMapEditor />
    </Suspense>,
  )
  const isInline = anna.schema.nodes[type].isInline
  anna.commands.insertContentAt(isInline ? 1 : 7, { type, attrs: { ...attrs, id: 'block' } })
  synchronise()
  for (const copy of copies) undoManagerOf(copy).clear()
  return { anna, mei, synchronise }
}

const pairs = Object.entries(BLOCKS).flatMap(([type, { attrs, parts }]) =>
  Object.entries(parts).flatMap(([annas, one]) =>
    Object.entries(parts).map(([meis, other]) => ({ type, attrs, annas, one, meis, other })),
  ),
)

describe.each(pairs)('$type: Anna changes its $annas, Mei its $meis', ({ type, attrs, one, other }) => {
  const [annas] = one.choices ?? ['ANNA']
  const [, meis] = other.choices ?? ['', 'MEI']
  const isSame = one === other

  test.each(['Mei is done first', 'Anna’s page is reloaded', 'the connection is lost'])('%s', async how => {
    const { anna, mei, synchronise } = await openBlock(type, attrs)
    await (await other.write(mei, meis))()
    await expect.poll(() => String(other.read(mei))).toContain(meis)
    const finish = await one.write(anna, annas)
    if (how !== 'the connection is lost') synchronise()
    /** What Anna overwrites. */
    const known = one.read(anna)
    if (how === 'Anna’s page is reloaded' && !one.choices) beforeLeaving.emit('page ends')
    else await finish()
    await expect.poll(() => String(one.read(anna))).toContain(annas)

    /** Whether each of the two still finds in the memo what Anna and what Mei did. */
    const found = () => {
      synchronise()
      return [anna, mei].map(memo => [
        String(one.read(memo)).includes(annas),
        String(other.read(memo)).includes(meis),
      ])
    }
    const isLimit = how === 'the connection is lost' && one.keepsOneOfTwoUnheard
    if (isSame && (one.choices || isLimit)) {
      await expect.poll(() => String(found())).toMatch(/^(true,false,true,false|false,true,false,true)$/)
      const before = found()
      const [counts, overruled] = before[0][0] ? [anna, mei] : [mei, anna]
      overruled.commands.undo()
      expect(found()).toEqual(before)
      counts.commands.undo()
      synchronise()
      for (const memo of [anna, mei]) expect(one.read(memo)).toEqual(known)
      return
    }
    const all = [true, true]
    await expect.poll(found).toEqual([all, all])
    anna.commands.undo()
    expect(found()).toMatchObject([{ 1: true }, { 1: true }])
    anna.commands.redo()
    mei.commands.undo()
    expect(found()).toMatchObject([{ 0: true }, { 0: true }])
  })
})
