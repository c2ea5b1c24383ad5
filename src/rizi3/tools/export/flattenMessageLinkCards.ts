import { toWebUrl } from '../../blocks/messageLink/messageLinkValues.ts'

const OF_BUTTONS = [
  'data-message-link-href',
  'data-message-link-menu-trigger',
  'href',
  'target',
  'rel',
  'type',
  'disabled',
]

/** Turns the cards of messages, whose buttons ask the editor, into plain links and text. */
export function flattenMessageLinkCards(element: Element): void {
  for (const title of element.querySelectorAll('.message-link-block > .message-link-title')) {
    asLink(title, linkOf(title))
  }
  for (const card of element.querySelectorAll('.message-link-block > .message-link-card')) flattenCard(card)
}

function flattenCard(card: Element) {
  const link = linkOf(card)
  const nested = [...card.querySelectorAll('.message-link-nested')]
  for (const each of nested) asLink(each, linkOf(each))
  // A link can't hold another one.
  if (nested.length) {
    const parts = '.message-link-source, .message-link-details, .message-link-author, .message-link-time'
    for (const part of card.querySelectorAll(parts)) asLink(part, link)
  }
  for (const button of card.querySelectorAll('button')) replaceElementTag(button, 'span')
  if (!nested.length && link) replaceElementTag(card, 'a', link)
}

function linkOf(element: Element): string {
  return toWebUrl(element.getAttribute('data-message-link-href') ?? element.getAttribute('href'))
}

function asLink(element: Element, link: string) {
  replaceElementTag(element, link ? 'a' : 'span', link)
}

/** Puts an element of another kind in the place of this one, with its content and whatever isn't a button's alone. */
export function replaceElementTag(element: Element, tag: string, link?: string): void {
  const replacement = document.createElement(tag)
  for (const { name, value } of element.attributes) {
    if (!OF_BUTTONS.includes(name)) replacement.setAttribute(name, value)
  }
  if (link) Object.assign(replacement, { href: link, target: '_blank', rel: 'noopener noreferrer' })
  replacement.append(...element.childNodes)
  element.replaceWith(replacement)
}
