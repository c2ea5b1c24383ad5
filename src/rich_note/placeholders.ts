/** What a picture shows that can't be loaded. Old notes hold it as an address, too. */
export const FAILED_PICTURE = 'images/ico_img_error_bg.png'

const EXPIRED = { picture: 'chat_phote_picture_error.png', video: 'chat_phote_video_error.png' }

/** What an expired piece shows. The page's setting "resource-server" names the server; without one the page's own copies serve. */
export function expiredPlaceholder(kind: keyof typeof EXPIRED): string {
  const setting = document.querySelector<HTMLMetaElement>('meta[name="resource-server"]')?.content
  return `${setting || '.'}/rich-text-templates/images/${EXPIRED[kind]}`
}
