import { accessSync, constants, existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { chromium } from 'playwright'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']

/** The path of the browser that tests and measurements drive: the setting CHROMIUM_PATH, one on PATH, or the test library's own. */
export function findBrowser() {
  const named = process.env.CHROMIUM_PATH
  if (named) return isProgram(named) ? named : undefined
  const folders = (process.env.PATH ?? '').split(delimiter)
  const onPath = NAMES.flatMap(name => folders.map(folder => join(folder, name))).find(isProgram)
  return onPath ?? (existsSync(chromium.executablePath()) ? chromium.executablePath() : undefined)
}

/** How tests and measurements start the browser. */
export function launchOptions() {
  return {
    executablePath: findBrowser(),
    // Root can't start Chromium with its sandbox; the flags after it keep a closed network quiet.
    chromiumSandbox: process.getuid?.() !== 0,
    args: [
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--no-first-run',
    ],
  }
}

/** Whether the browser starts here. One that is installed may still lack libraries, or the right to its sandbox. */
export async function browserStarts() {
  try {
    await (await chromium.launch(launchOptions())).close()
    return true
  } catch (error) {
    const ownWords = error.message.match(/(?<=\[err\] ).*/g) ?? [error.message.split('\n')[0]]
    console.error([...new Set(ownWords)].join('\n'))
    return false
  }
}

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}
