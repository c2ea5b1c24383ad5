import { expect, test } from 'vitest'
import { nameMark } from './nameMark.ts'
import { shortcutLabels } from './shortcutLabels.ts'

test.each([
  ['陈美玲', '美玲'],
  ['曾伟', '曾伟'],
  ['佐藤 陽翔', '佐藤'],
  ['たかはし さくら', 'たか'],
  ['anna maria lindqvist', 'AL'],
  ['José', 'J'],
  ['  ', ''],
])('%s is marked by "%s"', (name, mark) => expect(nameMark(name)).toBe(mark))

test.each([
  ['mod+shift+h', 'MacIntel', ['⌘', '⇧', 'H']],
  ['mod+shift+h', 'Win32', ['Ctrl', 'Shift', 'H']],
  ['alt+ArrowUp', 'Linux x86_64', ['Alt', '↑']],
  ['', 'Win32', []],
])('%s on %s', (shortcut, platform, labels) => expect(shortcutLabels(shortcut, platform)).toEqual(labels))
