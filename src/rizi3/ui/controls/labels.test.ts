import { expect, test } from 'vitest'
import { shortcutLabels } from './shortcutLabels.ts'

test.each([
  ['mod+shift+h', 'MacIntel', ['⌘', '⇧', 'H']],
  ['mod+shift+h', 'Win32', ['Ctrl', 'Shift', 'H']],
  ['alt+ArrowUp', 'Linux x86_64', ['Alt', '↑']],
  ['', 'Win32', []],
])('%s on %s', (shortcut, platform, labels) => expect(shortcutLabels(shortcut, platform)).toEqual(labels))
