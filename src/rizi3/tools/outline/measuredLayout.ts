import { type RefObject, useEffect, useLayoutEffect, useState } from 'react'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { useLayoutStore } from '../../shell/layoutStore.ts'
import { computeOutlineLayout, type OutlineLayout } from './outlineLayout.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.layout.outline.change': Partial<OutlineLayout> & { documentId: string; docLocalId: string }
  }
}

/** Follows the width of the container while active. */
export function useMeasuredLayout(
  container: RefObject<HTMLElement | null>,
  isActive: boolean,
  blockTools: boolean,
): OutlineLayout | null {
  const [layout, setLayout] = useState<OutlineLayout | null>(null)
  const leftDocked = useLayoutStore(state => state.leftInset > 0)
  const rightDocked = useLayoutStore(state => state.rightInset > 0)
  useLayoutEffect(() => {
    const element = container.current
    if (!isActive || !element) return
    const measure = () => {
      if (!element.isConnected) return
      setLayout(before => {
        const options = { leftDocked, rightDocked, blockTools, previousMode: before?.mode }
        const next = computeOutlineLayout(element.clientWidth, false, false, options)
        return isEqualJson(before, next) ? before : next
      })
    }
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    measure()
    return () => observer.disconnect()
  }, [container, isActive, blockTools, leftDocked, rightDocked])
  return layout
}

/**
 * Tells a host that takes part in the outline of the layout: at once, after each change, whenever it asks, and that
 * nothing is reserved at the end.
 */
export function useLayoutReports(layout: OutlineLayout | null, enabled: boolean) {
  const isActive = useLayoutStore(state => state.hostSyncsOutline) && enabled
  const props = useHostProps()
  const documentId = props?.documentId ?? ''
  const docLocalId = props?.docLocalId ?? ''
  useEffect(() => {
    if (!isActive || !layout) return
    const report = () => hostBus.emit('editor.layout.outline.change', { ...layout, documentId, docLocalId })
    report()
    return hostBus.on('toolbar.command.atomic', ({ commandId }) => {
      if (commandId === 'editor.layout.outline.get') report()
    })
  }, [layout, isActive, documentId, docLocalId])
  useEffect(() => {
    if (!isActive) return
    return () => hostBus.emit('editor.layout.outline.change', { reservedWidth: 0, documentId, docLocalId })
  }, [isActive, documentId, docLocalId])
}
