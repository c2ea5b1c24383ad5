import Link from 'quill/formats/link.js'
import { isHarmlessAddress } from '../links/openLink.ts'

/** A link. It may lead wherever the app can go. */
export class MemoLink extends Link {
  static override sanitize(url: string): string {
    return isHarmlessAddress(url) ? url : this.SANITIZED_URL
  }
}
