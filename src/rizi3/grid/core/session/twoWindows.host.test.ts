/*
 * Drives the grid in browser windows of two people, to check what becomes of writes when the
 * server is cut off, a window closes or both edit at once. The windows of a test open in one
 * browser context, so a window opened later finds what an earlier one stored on the device. The
 * helpers act through a Visitor: the buttons of the server are in the page itself, the table is in
 * its iframe, and shows polls the grid's text until it matches.
 */
import type { BrowserContext, FrameLocator, Locator, Page } from 'playwright'
import { afterEach, expect, inject, test } from 'vitest'
import { browserForTests } from '../../../../../devhost/testing/browser.ts'
import { LINE_END } from '../../../../common/testing/caretKeys.ts'

const browser = browserForTests()
let device: BrowserContext | undefined

// Closing the context drops its storage, so the next test starts with an empty device. Clearing
// the variable makes openWindow create a new context.
afterEach(async () => {
  await device?.close()
  device = undefined
})

interface Visitor {
  window: Page
  /** The table as this person has it. */
  table: FrameLocator
}

async function openWindow(tableId: string, person: string): Promise<Visitor> {
  device ??= await browser().newContext({ viewport: { width: 1280, height: 800 } })
  const window = await device.newPage()
  await window.goto(`${inject('hostUrl')}devhost/#table/${tableId}/${person}`)
  const table = window.frameLocator('iframe')
  await table.locator('.grid-canvas').waitFor()
  return { window, table }
}

const press = (place: Page | FrameLocator | Locator, name: string) =>
  place.getByRole('button', { name, exact: true }).first().click()
/** Presses a button of the server, and waits until the server knows. */
const steer = ({ window }: Visitor, name: string) =>
  Promise.all([window.waitForResponse(/\/conditions$/), press(window, name)])
const says = ({ table }: Visitor, text: string | RegExp) => table.getByText(text).waitFor()

/** The rows that a window shows, without the names of the columns. */
const shows = ({ table }: Visitor, rows: readonly string[]) =>
  expect
    .poll(() =>
      table.locator('body').evaluate(() => {
        const { grid } = window as unknown as { grid: { shownText(): string } }
        // The first line holds the names of the columns. Tabs part the cells of a row, so an empty
        // last cell shows as a trailing tab.
        return grid.shownText().split('\n').slice(1)
      }),
    )
    .toEqual(rows)

const COLUMN_WIDTH = 180
const ROW_HEIGHT = 36

async function clickCell({ table }: Visitor, row: number, column = 0) {
  // The header takes the height of one row, hence row + 1: row 0 and column 1 give x 210 and y 54,
  // which is in the first row below the header.
  const position = { x: column * COLUMN_WIDTH + 30, y: (row + 1) * ROW_HEIGHT + 18 }
  await table.locator('.grid-canvas').click({ position })
}

async function write(visitor: Visitor, row: number, text: string, column = 0) {
  await clickCell(visitor, row, column)
  // Typing on a selected cell replaces its text, and the line feed is typed as Enter.
  await visitor.window.keyboard.type(`${text}\n`)
}

async function addRow(visitor: Visitor, text: string) {
  await press(visitor.table, 'New row')
  await visitor.window.keyboard.type(`${text}\n`)
}

const sortByName = async ({ table, window }: Visitor) => {
  await press(table, 'Sort')
  await table.getByRole('dialog', { name: 'Sort' }).getByRole('button', { name: 'Name' }).click()
  await window.keyboard.press('Escape')
}

test('a view made without a server survives its window, and everybody gets it', async () => {
  const anna = await openWindow('views', 'anna')
  await addRow(anna, 'banana')
  await addRow(anna, 'apple')
  const haruto = await openWindow('views', 'haruto')
  await shows(haruto, ['banana', 'apple'])

  // The buttons act on the server for everybody, so Haruto's window can cut Anna off and is still
  // there after hers is closed.
  await steer(haruto, 'Disconnect')
  await press(anna.table, 'New view')
  await press(anna.table, 'Options of “View 1”')
  await anna.table.getByRole('menuitem', { name: 'Rename' }).click()
  await anna.table.getByLabel('Rename').last().fill('By name')
  await anna.window.keyboard.press('Enter')
  await anna.table.getByRole('button', { name: 'By name', exact: true }).waitFor()
  await sortByName(anna)
  await shows(anna, ['apple', 'banana'])
  await says(anna, '3 unsent')
  await anna.window.close()

  // The server is still cut off here, so the sorted view has to come from what the device has
  // kept.
  const again = await openWindow('views', 'anna')
  await shows(again, ['apple', 'banana'])
  await steer(haruto, 'Connect')
  await press(haruto.table, 'By name')
  await shows(haruto, ['apple', 'banana'])
})

test('nothing is lost when the plug is pulled and a window is killed', async () => {
  const table = crypto.randomUUID()
  const anna = await openWindow(table, 'anna')
  const haruto = await openWindow(table, 'haruto')
  await addRow(anna, 'together')
  await shows(haruto, ['together'])

  await steer(haruto, 'Disconnect')
  await write(anna, 0, 'typed without a server')
  await addRow(anna, 'so was this')
  await says(anna, '3 unsent')
  await anna.window.close()
  await shows(haruto, ['together'])

  const again = await openWindow(table, 'anna')
  await shows(again, ['typed without a server', 'so was this'])
  await steer(haruto, 'Connect')
  await shows(haruto, ['typed without a server', 'so was this'])
  await says(again, 'Everything is saved')

  // x 200 and y 18 lie in the header, 20 to the right of the only column, where a new column is
  // added.
  await again.table.locator('.grid-canvas').click({ position: { x: COLUMN_WIDTH + 20, y: 18 } })
  await again.table.getByRole('menuitem', { name: 'Text' }).click()
  await shows(haruto, ['typed without a server\t', 'so was this\t'])
  await write(again, 0, 'in the new column', 1)
  await shows(haruto, ['typed without a server\tin the new column', 'so was this\t'])
  await steer(haruto, 'Refuse the next write')
  await write(again, 0, 'refused')
  await says(again, /^Refused: .*refused/)
  // The refused text has gone from the cell, and the text before it is back.
  await shows(again, ['typed without a server\tin the new column', 'so was this\t'])
})

test('somebody types on undisturbed while rows and columns arrive, and their row moves', async () => {
  const table = crypto.randomUUID()
  const anna = await openWindow(table, 'anna')
  const haruto = await openWindow(table, 'haruto')
  await addRow(anna, 'ba')
  await sortByName(anna)
  await clickCell(anna, 0)
  // Enter opens the cell with its text kept, unlike typing straight away, so what follows is
  // appended to ba.
  await anna.window.keyboard.press('Enter')
  await anna.window.keyboard.type('na')

  await shows(haruto, ['ba'])
  await addRow(haruto, 'apple')
  await shows(anna, ['apple', 'ba'])
  await haruto.table.locator('.grid-canvas').click({ position: { x: COLUMN_WIDTH + 20, y: 18 } })
  await haruto.table.getByRole('menuitem', { name: 'Text' }).click()
  await shows(anna, ['apple\t', 'ba\t'])

  await anna.window.bringToFront()
  // No click comes before this: the editor must have followed its row from place 0 to place 1 with
  // its text and caret, so that ba, na and na make banana.
  await anna.window.keyboard.type('na\n')
  await shows(anna, ['apple\t', 'banana\t'])
  await shows(haruto, ['apple\t', 'banana\t'])
})

test('two people who go through the same rows in full find what both have written', async () => {
  const table = crypto.randomUUID()
  const anna = await openWindow(table, 'anna')
  const rows = ['slow', 'ugly']
  for (const row of rows) await addRow(anna, row)
  const haruto = await openWindow(table, 'haruto')
  await shows(haruto, rows)
  const both = [
    { visitor: anna, note: ', by Anna' },
    { visitor: haruto, note: ', by Haruto' },
  ]
  for (const { visitor } of both) {
    await visitor.table.locator('.grid-canvas').hover({ position: { x: 60, y: ROW_HEIGHT * 1.5 } })
    await press(visitor.table, 'Open')
  }
  // Row 0 is left with Next row, row 1 with Close. Both notes are typed before either person
  // leaves, so slow turns into slow, by Anna and then into slow, by Anna, by Haruto.
  for (const [row, leave] of ['Next row', 'Close'].entries()) {
    for (const { visitor, note } of both) {
      await visitor.window.bringToFront()
      await visitor.table.getByPlaceholder('Untitled').click()
      await visitor.window.keyboard.press(LINE_END)
      await visitor.window.keyboard.type(note)
    }
    for (const { visitor, note } of both) {
      await press(visitor.table.getByRole('dialog'), leave)
      rows[row] += note
      // Of two versions that are saved at the same moment, one is lost.
      await Promise.all([shows(anna, rows), shows(haruto, rows)])
    }
  }
})
