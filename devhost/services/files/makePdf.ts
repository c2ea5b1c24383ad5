/** What a made PDF file holds. */
export interface PdfPlan {
  title: string
  pages: number
  /** Puts each page's record beside its content, as scanners do, instead of all of them together at the end. */
  scattered?: boolean
  /** The width and height of a page, counted from 1, in points. */
  sizeOf?(page: number): readonly [number, number]
  /** The text below the title, a line each. */
  lines: readonly string[]
}

const A4 = [595, 842] as const
/** Makes a picture of 196,608 bytes, so that 40 pages weigh 8 MB. */
const PICTURE_SIDE = 256
const CATALOG = 1
const PAGE_TREE = 2
const FONT = 3
const FONT_SHAPES = 4
const FIRST_PAGE = 5

/** Writes a PDF file whose pages hold a title, a picture and lines of text in any language. */
export function makePdf(plan: PdfPlan): Buffer {
  const pages = Array.from({ length: plan.pages }, (_, index) => index + 1)
  const records = pages.map(page => object(idOf(page), pageRecord(plan, page)))
  const contents = pages.map(page => [
    object(idOf(page) + 1, stream('', Buffer.from(pageContent(plan, page)))),
    object(idOf(page) + 2, stream(PICTURE, picture(page))),
  ])
  return writeFile([
    ...(plan.scattered
      ? contents.flatMap((content, index) => [...content, records[index]])
      : contents.flat()),
    ...(plan.scattered ? [] : records),
    object(CATALOG, `<< /Type /Catalog /Pages ${PAGE_TREE} 0 R >>`),
    object(
      PAGE_TREE,
      `<< /Type /Pages /Count ${plan.pages} /Kids [${pages.map(page => `${idOf(page)} 0 R`).join(' ')}] >>`,
    ),
    // A font that the file doesn't bring along, in an encoding that the reader must know.
    object(
      FONT,
      `<< /Type /Font /Subtype /Type0 /BaseFont /HeiseiKakuGo-W5 /Encoding /UniJIS-UTF16-H
      /DescendantFonts [${FONT_SHAPES} 0 R] >>`,
    ),
    object(
      FONT_SHAPES,
      `<< /Type /Font /Subtype /CIDFontType0 /BaseFont /HeiseiKakuGo-W5 /DW 1000 /W [1 [278] 2 95 556]
      /CIDSystemInfo << /Registry (Adobe) /Ordering (Japan1) /Supplement 6 >>
      /FontDescriptor << /Type /FontDescriptor /FontName /HeiseiKakuGo-W5 /Flags 4 /FontBBox [-92 -250 1010 922]
      /ItalicAngle 0 /Ascent 752 /Descent -221 /CapHeight 737 /StemV 114 >> >>`,
    ),
  ])
}

interface PdfObject {
  id: number
  bytes: Buffer
}

function object(id: number, body: string | Buffer): PdfObject {
  return {
    id,
    bytes: Buffer.concat([Buffer.from(`${id} 0 obj\n`), Buffer.from(body), Buffer.from('\nendobj\n')]),
  }
}

function stream(entries: string, data: Buffer): Buffer {
  const head = `<< ${entries} /Length ${data.length} >>\nstream\n`
  return Buffer.concat([Buffer.from(head), data, Buffer.from('\nendstream')])
}

function idOf(page: number): number {
  return FIRST_PAGE + (page - 1) * 3
}

function pageRecord(plan: PdfPlan, page: number): string {
  const [width, height] = plan.sizeOf?.(page) ?? A4
  const id = idOf(page)
  return `<< /Type /Page /Parent ${PAGE_TREE} 0 R /MediaBox [0 0 ${width} ${height}] /Contents ${id + 1} 0 R
    /Resources << /Font << /F ${FONT} 0 R >> /XObject << /P ${id + 2} 0 R >> >> >>`
}

function pageContent(plan: PdfPlan, page: number): string {
  const [width, height] = plan.sizeOf?.(page) ?? A4
  const pictureHeight = Math.round(width / 3)
  const top = height - 130 - pictureHeight
  const lines = plan.lines.map((line, index) => writeText(line, 11, 56, top - 40 - index * 19))
  return [
    writeText(plan.title, 24, 56, height - 80),
    writeText(`${page} / ${plan.pages}`, 10, width - 96, 36),
    `q ${width - 112} 0 0 ${pictureHeight} 56 ${top} cm /P Do Q`,
    ...lines,
  ].join('\n')
}

function writeText(text: string, size: number, x: number, y: number): string {
  return `BT /F ${size} Tf ${x} ${y} Td <${Buffer.from(text, 'utf16le').swap16().toString('hex')}> Tj ET`
}

const PICTURE = `/Type /XObject /Subtype /Image /Width ${PICTURE_SIDE} /Height ${PICTURE_SIDE}
  /ColorSpace /DeviceRGB /BitsPerComponent 8`

/** Hills before an evening sky, in another light on every page. */
function picture(page: number): Buffer {
  const data = Buffer.alloc(PICTURE_SIDE * PICTURE_SIDE * 3)
  for (let y = 0; y < PICTURE_SIDE; y++) {
    for (let x = 0; x < PICTURE_SIDE; x++) {
      const hill = 150 + 30 * Math.sin(x / 40 + page) + 12 * Math.sin(x / 13 + page * 2)
      const light = y < hill ? 1 : 0.45
      const sky = y / PICTURE_SIDE
      const colour = [120 + 110 * sky, 140 + 60 * Math.cos(page + sky), 210 - 90 * sky]
      data.set(
        colour.map(value => Math.round(value * light)),
        (y * PICTURE_SIDE + x) * 3,
      )
    }
  }
  return data
}

function writeFile(objects: readonly PdfObject[]): Buffer {
  const chunks: Buffer[] = [Buffer.from('%PDF-1.7\n%\u00e2\u00e3\u00cf\u00d3\n', 'latin1')]
  const offsets: number[] = []
  let length = chunks[0].length
  for (const { id, bytes } of objects) {
    offsets[id] = length
    chunks.push(bytes)
    length += bytes.length
  }
  const rows = offsets.slice(1).map(offset => `${String(offset).padStart(10, '0')} 00000 n \n`)
  const table = `xref\n0 ${offsets.length}\n0000000000 65535 f \n${rows.join('')}`
  const trailer = `trailer\n<< /Size ${offsets.length} /Root ${CATALOG} 0 R >>\nstartxref\n${length}\n%%EOF\n`
  return Buffer.concat([...chunks, Buffer.from(table + trailer)])
}
