const MESSAGE =
  'data-localid="l7" data-msgid="m7" data-receiverid="2001" data-senderid="1002" data-tasktype="1"'

const picture = (label: string, size: string, more = '') => {
  const [width, height] = size.split('x')
  return `<img class="is-picture preview-goal" id="p-${label}" data-id="p-${label}" src="/files/picture/${size}/${label}.svg"
    data-type="2" data-width="${width}" data-height="${height}" ${MESSAGE} onerror="errorImg(this)" ${more}>`
}

const name = (text: string) => `<p class="name no-editable">${text}</p>`

const audio = (initials: string, time: string) =>
  `<div class="is-audio no-editable"><div class="head-img"><em style="color:red">${initials}</em></div>
    <button class="audio-btn ico-play" src="/files/missing/${initials}.m4a" data-type="4" ${MESSAGE}></button><span class="time">${time}</span></div>`

const file = (fileName: string, info: string) =>
  `<div class="is-file no-editable" src="/files/missing/${encodeURI(fileName)}" data-type="5" ${MESSAGE}><div class="file-img"></div>
    <div class="file-block"><div class="file-name">${fileName}</div><div class="file-info">${info}</div></div></div>`

const reply = (type: number, text: string, image = '') =>
  `<div class="is-text-reply no-editable"><p class="name">Priya</p><div class="info" data-type="${type}"><div class="reply-info"></div></div>
    ${image && `<img class="reply-img" src="${image}">`}<div class="describe">${text}</div></div>`

/** Notes with the pieces that the app writes into them, by what they show. */
export const notes: Record<string, string> = {
  'A day in messages': [
    '<p class="is-text">Things to keep from Thursday. The plan is on https://example.com/plan, and www.example.com has the tickets.</p>',
    name('Aiko'),
    picture('Harbour', '1200x800'),
    '<p class="is-text">We take the <b>early</b> boat.</p>',
    name('Jon'),
    audio('jo', '0:42'),
    audio('mi', '1:07'),
    file('Timetable.PDF', '1.2 MB'),
    reply(2, 'Is this the one?', '/files/picture/200x200/Boat.svg'),
    reply(6, 'Thanks, got it.'),
  ].join('\n'),

  'Every kind of file': [
    'a.mp4',
    'b.png',
    'c.docx',
    'd.xlsx',
    'e.pptx',
    'f.pdf',
    'g.tar.gz',
    'h.txt',
    'no extension',
  ]
    .map(each => file(each, '12 kB'))
    .join('\n'),

  'Every kind of reply': [2, 3, 4, 5, 10, 13, 22, 24, 31, 32, 35, 99]
    .map(type => reply(type, `Answer to a message of type ${type}`))
    .join('\n'),

  'Videos, mails and cards': [
    `<div class="is-video preview-goal no-editable" src="/files/missing/a.mp4" data-type="3" data-id="v1" data-width="1600" data-height="900" ${MESSAGE}
      style="background-image:url(/files/picture/800x450/Sunrise.svg)"></div>`,
    '<div class="url-preview-email no-editable" data-type="9" data-emailid="e1" data-emailtype="1"><b>Minutes of the meeting</b><div class="describe">Good morning, please find the minutes attached.</div></div>',
    '<div class="is-note no-editable"><div class="tag"><div class="describe">Note</div>Shopping list: apples, bread, cheese</div></div>',
    '<div class="is-calendar no-editable"><div class="tag"><div class="describe">Calendar</div>Friday, 10:00: Boat to the island</div></div>',
  ].join('\n'),

  'Pictures that failed or expired': [
    '<p class="is-text">One has expired, one never loads, one falls back to its thumbnail:</p>',
    picture('Expired', '1200x800', 'data-expiretime="1000"'),
    picture('Gone', '1200x800').replace('/files/picture/1200x800', '/files/missing'),
    picture('Small', '1200x800', 'data-thumbnail="/files/picture/300x200/Thumbnail.svg"').replace(
      '/files/picture/1200x800',
      '/files/missing',
    ),
    `<div class="is-video preview-goal no-editable" src="/files/missing/b.mp4" data-expiretime="1000" data-width="1600" data-height="900"></div>`,
  ].join('\n'),

  'One that means harm': `<p onclick="parent.harm()">Nothing in this note may run, load or lead away.</p><script>parent.harm('script')</script>
    <img class="is-picture" src="x" onerror="parent.harm('handler')"><iframe src="https://evil.example/"></iframe>
    <a href="javascript:parent.harm('link')">A link</a>`,

  'An empty note': '',
}
