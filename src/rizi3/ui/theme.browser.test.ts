/*
 * Checks isDark() for four combinations of container, "dark" class and system preference, which
 * the table gives in that order before the expected answer.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { CONTAINER_GLOBAL } from '../shell/container.ts'
import { openTestContainer } from '../testing/testContainer.ts'
import { isDark } from './theme.ts'

const { classList } = document.documentElement

// Without removing the container's global, the cases for a page by itself would still count as
// embedded.
afterEach(() => {
  vi.restoreAllMocks()
  classList.remove('dark')
  Reflect.deleteProperty(globalThis, CONTAINER_GLOBAL)
})

test.each([
  ['a light container on a dark system', true, false, true, false],
  ['a dark container on a light system', true, true, false, true],
  ['a page by itself on a dark system', false, false, true, true],
  ['a page by itself on a light system', false, false, false, false],
])('%s', (_where, isEmbedded, hasClass, isDarkSystem, expected) => {
  if (isEmbedded) openTestContainer()
  classList.toggle('dark', hasClass)
  // isDark() reads only `matches` from the list.
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: isDarkSystem } as MediaQueryList)
  expect(isDark()).toBe(expected)
})
