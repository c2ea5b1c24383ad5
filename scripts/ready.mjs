// Installs what is missing before a command runs. Plain JavaScript: it runs when nothing is installed yet.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, statSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

// The paths below are relative to the project's folder, so the command works from wherever it is
// started.
process.chdir(fileURLToPath(new URL('..', import.meta.url)))

const [major, minor] = process.versions.node.split('.').map(Number)
/**
 * Version 20.18 and all of 21 are refused, 22.12 and 23.0 pass.
 */
const supported = (major === 20 && minor >= 19) || (major === 22 && minor >= 12) || major > 22
if (!supported) stop(`Node.js 20.19 or 22.12 and newer is needed; this is ${process.versions.node}.`)

if (packagesAreStale()) {
  console.log('Installing packages…')
  // On Windows npm is a command script, which has to run through a shell.
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
  const done = spawnSync(npm, ['ci', '--loglevel=error'], {
    stdio: 'inherit',
    shell: process.platform === 'win32',
  })
  // The status is null when npm couldn't be started at all, which counts as a failure too.
  if (done.status !== 0) stop('The packages could not be installed; npm says why above.')
}

if (process.argv.includes('--browser')) {
  // Imported only here, after the packages are in place, so that a static import can't fail before
  // they are installed.
  const { browserStarts, findBrowser } = await import('./browser.mjs')
  const named = process.env.CHROMIUM_PATH
  // A wrong path in the variable ends the run, instead of being passed over by installing another
  // browser.
  if (named && !findBrowser()) stop(`The environment variable CHROMIUM_PATH names no program: ${named}`)
  if (!findBrowser()) {
    console.log('Installing a browser for the tests…')
    installBrowser(findBrowser)
    if (!findBrowser()) {
      stop(
        'No browser for the tests: install Chromium, or name one in the environment variable CHROMIUM_PATH.',
      )
    }
  }
  if (!(await browserStarts())) {
    stop(
      `The browser ${findBrowser()} does not start: mend it, or name another one in the environment variable CHROMIUM_PATH.`,
    )
  }
}

function packagesAreStale() {
  const installed = 'node_modules/.package-lock.json'
  if (!existsSync(installed)) return true
  if (statSync(installed).mtimeMs >= statSync('package-lock.json').mtimeMs) return false
  const versions = file =>
    Object.entries(JSON.parse(readFileSync(file, 'utf8')).packages)
      .filter(([path, entry]) => path && !entry.optional)
      .map(([path, entry]) => `${path}@${entry.version}`)
      .sort()
      .join()
  return versions(installed) !== versions('package-lock.json')
}

/** Debian's package brings libraries and fonts along. Where apt has none, as on Ubuntu, Playwright has a browser of its own. */
function installBrowser(findBrowser) {
  // `getuid` doesn't exist on Windows, and a missing `apt-get` gives a null status; both make this
  // false.
  const hasApt = process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0
  if (hasApt) {
    spawnSync('apt-get', ['update', '-qq'], { stdio: 'inherit' })
    spawnSync('apt-get', ['install', '-y', '-qq', 'chromium', 'fonts-noto-cjk'], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    })
    if (findBrowser()) return
  }
  // `--with-deps` installs system packages, so it is passed only where apt can be used as root.
  const libraries = hasApt ? ['--with-deps'] : []
  spawnSync(process.execPath, ['node_modules/playwright/cli.js', 'install', ...libraries, 'chromium'], {
    stdio: 'inherit',
  })
}

function stop(reason) {
  console.error(reason)
  process.exit(1)
}
