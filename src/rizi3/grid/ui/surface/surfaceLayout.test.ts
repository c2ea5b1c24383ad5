import { expect, test } from 'vitest'
import { chooseSurfaceLayout } from './surfaceLayout.ts'

test('small changes of the width leave the layout as it is', () => {
  let layout: ReturnType<typeof chooseSurfaceLayout> | undefined
  const layouts = [720, 705, 690, 730, 745].map(width => {
    layout = chooseSurfaceLayout(width, layout)
    return layout
  })
  expect(layouts).toEqual(['desktop', 'desktop', 'mobile', 'mobile', 'desktop'])
})
