import { translate } from '../../../shell/i18n.ts'
import { showToast } from '../../../ui/overlays/showToast.ts'

/**
 * Leaves out pictures that only the copying program can open, and says so: those of office programs are files of this
 * device, and their addresses name its user; those of mails are parts of the mail.
 */
export function removeLocalPictures(body: HTMLElement) {
  const pictures = [...body.querySelectorAll('img')].filter(picture =>
    /^\s*(file|cid):/i.test(picture.getAttribute('src') ?? ''),
  )
  for (const picture of pictures) picture.remove()
  // A picture that was copied alone lies beside the HTML as a file, which is pasted.
  if (pictures.length && body.textContent.trim()) showToast(translate('memo.paste.localImages.skipped'))
}
