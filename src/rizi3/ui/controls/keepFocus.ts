interface Press {
  target: EventTarget | null
  preventDefault(): void
}

/** For `mousedown` around buttons: whoever writes somewhere writes on there after a click on one. */
export function keepFocus(event: Press) {
  if ((event.target as Element).closest('button')) event.preventDefault()
}
