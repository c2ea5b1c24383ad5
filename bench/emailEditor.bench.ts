import { heavyMail } from '../devhost/content/mails.ts'
import { type Figure, ratio } from '../scripts/measure.ts'

export const figures: Figure[] = [
  {
    name: 'mail-fit-against-cleaning',
    limit: 3,
    async measure({ browser, hostUrl }) {
      const context = await browser.newContext({ viewport: { width: 390, height: 844 } })
      const page = await context.newPage()
      await page.goto(`${hostUrl}email.html`)
      const requests: string[] = []
      page.on('request', request => requests.push(request.url()))
      const times = await page.evaluate(async mail => {
        const modules = ['/src/email/emailEditor.ts', '/src/common/cleanHtml.ts']
        const { EmailEditor } = (await import(modules[0])) as typeof import('../src/email/emailEditor.ts')
        const { cleanBody } = (await import(modules[1])) as typeof import('../src/common/cleanHtml.ts')
        let reported = 0
        const editor = new EmailEditor({
          'height-change'(height) {
            reported = height
          },
          'change-cursor-top'() {},
        })
        const times = { fitted: [] as number[], inserted: [] as number[] }
        for (let round = 0; round < 12; round++) {
          const plain = document.createElement('div')
          document.body.replaceChildren(plain)
          const start = performance.now()
          plain.append(...cleanBody(mail, 'mail').childNodes)
          if (!plain.offsetHeight) throw new Error('The mail takes no room')
          const middle = performance.now()
          document.body.replaceChildren(editor.element)
          await editor.setHtmlContent(mail)
          const end = performance.now()
          if (!reported) throw new Error('No height was reported')
          // The first round pays for reading the programs.
          if (round) {
            times.inserted.push(middle - start)
            times.fitted.push(end - middle)
          }
        }
        return times
      }, heavyMail())
      await context.close()
      return ratio(times.fitted, times.inserted)
    },
  },
]
