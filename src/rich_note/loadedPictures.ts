import { checkFileExpireTime } from './mediaSize.ts'
import { inNote } from './noteRoot.ts'
import { showOnly } from './ownState.ts'
import { pieceData } from './pieceData.ts'

/** Gives pictures a white ground once they have loaded; until then the style sheet shows a grey one. */
export function handleImgBackgroundColor(systemNowTime?: unknown) {
  for (const picture of inNote('img.is-picture[src]') as HTMLImageElement[]) {
    if (checkFileExpireTime(pieceData(picture, 'expiretime'), systemNowTime)) continue
    if (picture.complete && picture.naturalWidth) whiten(picture)
    else picture.addEventListener('load', () => whiten(picture), { once: true })
  }
}

function whiten(picture: HTMLElement) {
  const id = picture.dataset.id
  const isSame = (element: HTMLElement) => element.id === id || element.dataset.id === id
  for (const element of id ? inNote('[id], [data-id]').filter(isSame) : []) {
    showOnly(element, ['style'], () => {
      element.style.background = '#ffffff'
    })
  }
}
