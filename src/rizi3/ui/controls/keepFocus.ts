interface Press {
  target: EventTarget | null
  preventDefault(): void
}

/** For `mousedown` around buttons: whoever writes somewhere writes on there after a click on one. */
export function keepFocus(event: Press) {
  // A frame that hasn't the focus yet must get it: browsers copy nothing there otherwise.
  if (document.hasFocus() && (event.target as Element).closest('button')) event.preventDefault()
}
