import { expect, test } from 'vitest'
import { applyTheme } from '../../ui/theme.ts'
import { FIELD_TYPE_SPECS } from '../core/model/fieldTypes.ts'
import { fieldTypeIcon, shiftIconViewBox } from './fieldTypeIcon.ts'
import { getTokens } from './tokens.ts'

test('every field type has an icon in the colours of the theme that is shown', async () => {
  applyTheme(document.documentElement)
  for (const { uidt, iconKey } of FIELD_TYPE_SPECS) expect(fieldTypeIcon(iconKey ?? uidt)).toContain('<svg')
  const light = fieldTypeIcon('URL', 'primary')
  const canvas = document.createElement('canvas').getContext('2d')!
  for (const colour of Object.values(getTokens())) {
    canvas.fillStyle = '#010203'
    canvas.fillStyle = colour
    expect(canvas.fillStyle).not.toBe('#010203')
  }
  document.documentElement.classList.add('dark')
  await expect.poll(() => fieldTypeIcon('URL', 'primary')).not.toBe(light)
  document.documentElement.classList.remove('dark')
  expect(fieldTypeIcon('URL', 'inherit')).toContain('currentColor')
  expect(fieldTypeIcon('HOLOGRAM')).toBeUndefined()
})

test.each([
  ['<svg viewBox="0 0 18 18">', '<svg viewBox="0 0.75 18 18">'],
  ['<svg viewBox="-1 -0.75 18 9"><g viewBox="0 0 1 1">', '<svg viewBox="-1 0 18 9"><g viewBox="0 0 1 1">'],
  ['<svg viewBox="0 0 20 20">', '<svg viewBox="0 0.8333 20 20">'],
  ['<svg>', '<svg>'],
])('%s moves up: %s', (svg, shifted) => expect(shiftIconViewBox(svg)).toBe(shifted))
