import { CornerDownRight, Network, Plus, Redo2, Trash2, Undo2 } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { beforeLeaving } from '../../editing/focus/beforeLeaving.ts'
import { focusBehindBlock } from '../../editing/focus/focusBehindBlock.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { showHostToast, ToastType } from '../../shell/services/hostToast.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { overlayLayer } from '../../ui/overlays/overlayLayer.ts'
import type { MindMapData } from './mapData.ts'
import { type OpenMindMap, useMindMapEditor } from './mindMapEditing.ts'
import { saveMindMap, withOthersChanges } from './saveMindMap.ts'
import { drawPreview, type MindMapWidget, openWidget } from './widget.ts'

const withoutTheme = (widget: MindMapWidget) => ({ ...widget.getData(), theme: undefined })

/** A mind map over the whole page. Closing it keeps what was changed. */
export default function MindMapWindow({ map }: { map: OpenMindMap }) {
  const translate = useTranslate()
  const dialog = useRef<HTMLDivElement>(null)
  const place = useRef<HTMLDivElement>(null)
  const [widget, setWidget] = useState<MindMapWidget | null>(null)
  const before = useRef<MindMapData>({})
  /** Changes that can't be saved now are given up only when the window is closed a second time. */
  const isWarned = useRef(false)
  const isSaving = useRef(false)
  const selected = useSelection(widget)
  const { editor, isReadOnly } = map

  useEffect(() => {
    let opened: ReturnType<typeof openWidget> | undefined
    const frame = requestAnimationFrame(() => {
      opened = openWidget(place.current!, map.data, map.isReadOnly)
      // The widget adds fields of its own.
      before.current = withoutTheme(opened.widget)
      setWidget(opened.widget)
      opened.widget.container.focus()
      // Browsers copy, cut and paste where the page's selection is, and that was on the whole map in the memo.
      getSelection()?.collapse(opened.widget.container)
      // The keys act on what is selected.
      opened.widget.selectNode(opened.widget.findEle(opened.widget.nodeData.id))
    })
    return () => {
      cancelAnimationFrame(frame)
      opened?.end()
    }
  }, [map])

  const isChanged = () => widget !== null && !isReadOnly && !isEqualJson(withoutTheme(widget), before.current)

  /** A topic gets its text when the field in which it is written loses the focus. */
  const endWriting = () => widget?.container.querySelector<HTMLElement>('#input-box')?.blur()

  async function close() {
    // A double click would make a second undo step.
    if (isSaving.current) return
    endWriting()
    if (isChanged() && !editor.isDestroyed && !editor.isEditable && !isWarned.current) {
      isWarned.current = true
      return showHostToast(translate('memo.readonly.now'), ToastType.ERROR)
    }
    if (isChanged()) {
      isSaving.current = true
      const changed = { before: before.current, now: widget!.getData() }
      // The picture is drawn from what the widget shows.
      widget!.refresh(withOthersChanges(map, changed) as ReturnType<MindMapWidget['getData']>)
      saveMindMap(map, changed, await drawPreview(widget!))
    }
    useMindMapEditor.setState({ map: null })
    focusBehindBlock(editor, map.id)
  }

  /** The picture takes longer than a page that closes has: the old one stays. */
  function saveAtOnce() {
    endWriting()
    if (!isChanged() || !editor.isEditable) return
    saveMindMap(map, { before: before.current, now: widget!.getData() })
    before.current = withoutTheme(widget!)
  }

  const latest = useRef({ close, saveAtOnce })
  latest.current = { close, saveAtOnce }
  useEffect(() => {
    const leave = () => useMindMapEditor.setState({ map: null })
    const stopSaving = beforeLeaving.subscribe(() => latest.current.saveAtOnce())
    editor.on('destroy', leave)
    return () => {
      editor.off('destroy', leave)
      stopSaving()
    }
  }, [editor])
  // React hears nothing from a widget that is shown through a slot.
  useEffect(() => {
    const element = dialog.current!
    const press = (event: KeyboardEvent) => {
      event.stopPropagation()
      const [target] = event.composedPath()
      const isWriting = target instanceof HTMLElement && target.isContentEditable
      if (event.key !== 'Escape' || isWriting) return
      const menu = place.current!.querySelector<HTMLElement>('.context-menu:not([hidden])')
      if (menu) menu.hidden = true
      else void latest.current.close()
    }
    element.addEventListener('keydown', press)
    return () => element.removeEventListener('keydown', press)
  }, [])

  const remove = () => {
    if (!widget) return
    if (widget.currentArrow) widget.removeArrow()
    else widget.removeNodes(widget.currentNodes)
  }
  return createPortal(
    <div
      ref={dialog}
      className="mind-map-window"
      role="dialog"
      aria-modal
      aria-label={translate('memo.mindmap.label')}
    >
      {/* The keys act on the map after a click on a button, too. */}
      <header onClickCapture={() => widget?.container.focus()}>
        <Icon icon={Network} />
        <h2>{translate('memo.mindmap.label')}</h2>
        {widget && !isReadOnly && (
          <>
            <IconButton
              icon={CornerDownRight}
              label={translate('memo.mindmap.add.child')}
              disabled={!selected.topic}
              onClick={() => widget.addChild()}
            />
            <IconButton
              icon={Plus}
              label={translate('memo.mindmap.add.sibling')}
              disabled={!selected.topic || selected.isRoot}
              onClick={() => widget.insertSibling('after')}
            />
            <IconButton
              icon={Trash2}
              label={translate('common.delete.label')}
              disabled={!selected.arrow && (!selected.topic || selected.isRoot)}
              onClick={remove}
            />
            <IconButton icon={Undo2} label={translate('memo.mindmap.undo')} onClick={() => widget.undo()} />
            <IconButton icon={Redo2} label={translate('memo.mindmap.redo')} onClick={() => widget.redo()} />
          </>
        )}
        <Button data-style="primary" onClick={() => void close()}>
          {translate(isReadOnly ? 'common.close.label' : 'common.done.confirm.label')}
        </Button>
      </header>
      <div ref={place} className="mind-map-place" />
    </div>,
    overlayLayer(),
  )
}

/** What the buttons act on. */
function useSelection(widget: MindMapWidget | null) {
  const [selected, setSelected] = useState({ topic: false, isRoot: false, arrow: false })
  useEffect(() => {
    if (!widget) return
    const look = () => {
      const [topic] = widget.currentNodes ?? []
      const arrow = Boolean(widget.currentArrow)
      setSelected({ topic: !arrow && Boolean(topic), isRoot: !topic?.nodeObj.parent, arrow })
    }
    const later = () => queueMicrotask(look)
    const events = [
      'selectNodes',
      'selectNewNode',
      'unselectNodes',
      'selectArrow',
      'unselectArrow',
      'operation',
    ] as const
    look()
    for (const event of events) widget.bus.addListener(event, later)
    return () => {
      for (const event of events) widget.bus?.removeListener(event, later)
    }
  }, [widget])
  return selected
}
