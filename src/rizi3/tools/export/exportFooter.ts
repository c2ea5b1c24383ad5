import qrcode from 'qrcode-generator'
import { escapeHtml } from '../../../common/escapeHtml.ts'
import { translate } from '../../shell/i18n.ts'

/** Where readers of an exported memo find the product. */
const PRODUCT_ADDRESS = 'https://www.orvik.com'

/** The product's name, drawn as lines: it needs no font. */
const WORDMARK = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 52 14" width="44.6" height="12" fill="none" stroke="#020617" stroke-width="2.2" stroke-linecap="round" stroke-linejoin="round"><circle cx="7" cy="7.2" r="5.4"/><path d="M17 12.6V5M17 8.6C17 6.3 18.5 4.9 21 5M24 5l3.7 7.6L31.4 5M35.6 5v7.6M35.6 1.6v.01M41 1.2v11.4M47.4 5 41 9.6M43.6 7.9l4.2 4.7"/></svg>`

const asAddress = (svg: string) => `data:image/svg+xml,${encodeURIComponent(svg)}`

export const wordmarkAddress = () => asAddress(WORDMARK)

/** A QR code that leads to the product. */
export function qrCodeAddress(): string {
  const code = qrcode(0, 'M')
  code.addData(PRODUCT_ADDRESS)
  code.make()
  return asAddress(code.createSvgTag({ cellSize: 2, margin: 0, scalable: true }))
}

/** The foot of an exported memo, as HTML. It carries its own styles: no style sheet of the page may change it. */
export function createExportFooter(qrCode: string, wordmark: string, marginTop = 67): string {
  const line =
    'font:400 12px/20px system-ui,-apple-system,sans-serif;color:#020617;white-space:nowrap;letter-spacing:normal'
  return `<div data-export-footer="1" style="display:flex;justify-content:center;align-items:center;margin:${marginTop}px auto 88px;break-inside:avoid;page-break-inside:avoid">
<div style="width:60px;height:60px;margin-right:12px"><img src="${escapeHtml(qrCode)}" alt="" style="display:block;width:60px;height:60px"></div>
<div style="display:flex;flex-direction:column;align-items:flex-start;justify-content:space-between;height:60px">
<img src="${escapeHtml(wordmark)}" alt="Orvik" style="display:block;height:12px">
<div style="${line}">${escapeHtml(translate('memo.pdf.slogan.title'))}</div>
<div style="${line}">${escapeHtml(PRODUCT_ADDRESS.replace('https://', ''))}</div>
</div></div>`
}
