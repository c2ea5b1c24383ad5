import { termPatternHttp } from '../common/linkPatterns.ts'
import { noteRoot } from './noteRoot.ts'
import { wrapMatches } from './wrapMatches.ts'

/** Turns web addresses in the text into links, except inside links. */
export function handleTextLink(root: HTMLElement = noteRoot()) {
  wrapMatches(root, termPatternHttp, linkTo, text => !text.parentElement?.closest('a'))
}

function linkTo(match: string): HTMLElement {
  const link = document.createElement('a')
  link.className = 'message-link'
  link.target = '_blank'
  link.setAttribute('href', addressOf(match))
  return link
}

const REFERENCES: Record<string, string> = { amp: '&', lt: '<', gt: '>', '#39': "'", quot: '"', nbsp: '' }

function addressOf(match: string): string {
  const address = /^http/i.test(match) ? match : `http://${match}`
  return address
    .replace(/&(amp|lt|gt|#39|quot|nbsp);/g, (_reference, name: string) => REFERENCES[name])
    .trim()
}
