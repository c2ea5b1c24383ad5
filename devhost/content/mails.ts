/** Mails that are hard to show on a phone, by what is hard about them. */
export const mails: Record<string, string> = {
  'A newsletter as wide as a desk': `<!doctype html><html><head>
    <meta name="viewport" content="width=640">
    <style>
      body { margin: 0; background: #f2f4f1 } .frame { background: #ffffff; font-family: Georgia, serif }
      h1 { font-size: 30px; margin: 0 0 12px } p { font-size: 17px; line-height: 1.6; margin: 0 0 16px }
      .button { background: #2f6b4a; color: #ffffff; padding: 12px 22px; border-radius: 6px; text-decoration: none }
    </style></head>
    <body bgcolor="#f2f4f1"><table width="720" cellpadding="0" cellspacing="0" align="center"><tr><td class="frame">
      <img src="/files/picture/720x260/The%20harbour%20market.svg" width="720" height="260" alt="">
      <table width="100%" cellpadding="36"><tr><td>
        <h1>Saturday at the harbour</h1>
        <p>The first strawberries are here, the fish comes straight from the boat, and the choir sings at eleven.
        Bring a basket: we have given up bags.</p>
        <a class="button" href="https://example.com/market">See who will be there</a>
      </td><td width="240" valign="top">
        <img src="/files/picture/240x240/Strawberries.svg" width="240" height="240" alt="">
      </td></tr></table>
    </td></tr></table></body></html>`,

  'Plain text': `Hi Mira,<br><br>the keys are under the third flower pot. <b>Not the second</b>, that one bites.<br>
    See https://example.com/pots &amp; have a good trip!<br><br>Jon`,

  'With a long address': `<div><p>Somebody asked for a new password. If that was you, open this address:</p>
    <p><a href="https://example.com/reset">https://example.com/reset?key=${'a1B2c3D4'.repeat(20)}</a></p></div>`,

  'Replies in replies': `<div dir="ltr"><p>Works for me. Ten o'clock?</p></div>
    <div class="quote"><p>On Tuesday Aiko wrote:</p>
    <blockquote style="margin:0 0 0 .8ex;border-left:1px solid #ccc;padding-left:1ex"><p>Thursday then, at the usual place.</p>
    <blockquote style="margin:0 0 0 .8ex;border-left:1px solid #ccc;padding-left:1ex"><p>Wednesday is full. Any other day this week?</p>
    <blockquote style="margin:0 0 0 .8ex;border-left:1px solid #ccc;padding-left:1ex"><p>Shall we go through the plan together?</p></blockquote>
    </blockquote></blockquote></div>`,

  'A table of figures': `<p>Dear all, here are the figures:</p><table border="1" cellpadding="8" style="border-collapse:collapse;white-space:nowrap">
    <tr>${['Region', 'January', 'February', 'March', 'April', 'May', 'June', 'Total'].map(name => `<th>${name}</th>`).join('')}</tr>
    ${['North', 'East', 'South', 'West'].map((name, row) => `<tr><td>${name}</td>${[7, 11, 13, 17, 19, 23, 90].map(value => `<td align="right">${((row + 2) * value * 1013).toLocaleString('en')}</td>`).join('')}</tr>`).join('')}
    </table><p>The rest follows tomorrow.</p>`,

  'Pictures that fail, hang and track': `<p>Three pictures belong here:</p>
    <p><img src="/files/picture/600x300/This%20one%20arrives.svg" alt="A valley"></p>
    <p><img src="/files/missing/a.png" alt="This one is gone" width="300" height="120"></p>
    <p><img src="/files/hanging/b.png" alt="This one never comes" width="300" height="120"></p>
    <p>And the text goes on below them.</p><img src="/files/missing/track.gif?who=you" width="1" height="1">`,

  'From an office program': `<html xmlns:o="urn:schemas-microsoft-com:office:office"><head><!--[if gte mso 9]><xml><o:OfficeDocumentSettings/></xml><![endif]-->
    <style><!-- @font-face {font-family:Calibri} p.MsoNormal {margin:0cm; font-size:11.0pt; font-family:"Calibri",sans-serif; mso-fareast-language:EN-US} --></style></head>
    <body lang="EN-GB" link="#0563C1"><div class="WordSection1"><p class="MsoNormal">Good morning,<o:p></o:p></p>
    <p class="MsoNormal"><o:p>&nbsp;</o:p></p><p class="MsoNormal">please find the minutes attached. The room is booked until noon.<o:p></o:p></p>
    <p class="MsoNormal"><o:p>&nbsp;</o:p></p><p class="MsoNormal">Kind regards<br>Priya<o:p></o:p></p></div></body></html>`,

  'In Japanese and Chinese': `<p>お世話になっております。来週の会議の資料をお送りします。ご確認のほど、よろしくお願いいたします。</p>
    <p>各位同事：附件是下周会议的资料，请查收。如有问题，请随时联系。</p>`,

  'One that means harm': `<meta http-equiv="refresh" content="0;url=https://evil.example/"><base href="https://evil.example/">
    <p onclick="parent.harm()">Nothing in this mail may run, load or lead away.</p><script>parent.harm('script')</script>
    <img src="x" onerror="parent.harm('handler')"><iframe src="https://evil.example/"></iframe>
    <form action="https://evil.example/"><button>Win a prize</button></form>
    <a href="javascript:parent.harm('link')">A link</a>`,
}

/** A mail of 360 kB with a wide table of 200 cells, each with text and a picture. */
export function heavyMail(): string {
  const words = 'The valley was quiet when the first buses left for the coast. '.repeat(27)
  const cell = (number: number) =>
    `<td width="220" style="padding:8px;vertical-align:top"><img src="/files/picture/200x100/${number}.svg" width="200" height="100"><p style="margin:0">${words}</p></td>`
  const rows = Array.from(
    { length: 50 },
    (_, row) => `<tr>${[1, 2, 3, 4].map(column => cell(row * 4 + column)).join('')}</tr>`,
  )
  return `<style>td { font-family: Verdana } p { font-size: 13px }</style><table width="880">${rows.join('')}</table>`
}
