import Delta from 'quill-delta'

const picture = (name: string, width: number, height: number) => ({
  customImage: {
    'data-type': 2,
    'data-id': name,
    'data-name': `${name}.svg`,
    'data-filetype': 2,
    src: `/files/picture/${width}x${height}/${name}.svg`,
    width,
    height,
  },
})

const trip = new Delta()
  .insert('Team trip to Hakone')
  .insert('\n', { header: 1 })
  .insert('Two days, eleven people. The train leaves at ')
  .insert('8:15', { bold: true, color: '#e0483e' })
  .insert(', see https://rail.example.com/tickets or ask travel@example.com.\n')
  .insert('Bring along')
  .insert('\n', { header: 2 })
  .insert('Passport or licence')
  .insert('\n', { list: 'checked' })
  .insert('Rain coat')
  .insert('\n', { list: 'unchecked' })
  .insert('温泉用のタオル')
  .insert('\n', { list: 'unchecked' })
  .insert(picture('lake', 640, 360))
  .insert('\n')
  .insert('The lake at the end of October.')
  .insert('\n', { blockquote: true })
  .insert('Day one')
  .insert('\n', { list: 'ordered' })
  .insert('Museum, then the ropeway')
  .insert('\n', { list: 'ordered', indent: 1 })
  .insert('Day two')
  .insert('\n', { list: 'ordered' })
  .insert({ 'divider-blot': { class: 'ql-divider-container' } })
  .insert('\n')
  .insert({
    customFile: {
      'data-type': 5,
      'data-id': 'plan',
      'data-name': 'Plan for both days.pdf',
      'data-src': '/files/pdf/letter.pdf',
      'data-filesize': 48211,
      'file-img-class': 'file-img h5-image-pdf',
      'file-block-class': 'file-block',
      'file-download-btn-class': 'file-download-btn',
      fileInfo: '47.08KB · pdf',
    },
  })
  .insert('\n')
  .insert({
    customAudio: { 'data-type': 4, 'data-id': 'call', 'data-duration': 75, 'data-src': '/call.mp3' },
  })
  .insert('\n')

  .insert({
    'embedded-editor': {
      title: 'Rooms',
      msgId: 'note-1',
      dataType: 'note',
      padVo: {
        atext: { text: 'Three doubles\nFive singles\n', attribs: '+d*0|1+1+c*0|1+1' },
        apool: { numToAttrib: { 0: ['list', 'bullet'] }, nextNum: 1 },
      },
    },
  })
  .insert('\n')
  .insert({ 'unsupported-blot': { kind: 'poll' } })
  .insert(' is a poll.\n')

const long = new Delta()
for (let line = 1; line <= 5000; line++) {
  long.insert(`${line}. The quick brown fox jumps over the lazy dog, again and again.`)
  long.insert('\n', line % 50 === 1 ? { header: 2 } : {})
}

/** What the memos of the simulated server begin with, by their ids. */
export const oldMemos: Readonly<Record<string, Delta>> = { trip, long, blank: new Delta().insert('\n') }

/** A memo of the older HTML form. */
export const htmlMemo = `<div><h2>Minutes</h2><p>Present: Mei, Haruto, <b>Anna</b></p>
<ul><li>Budget is fine</li><li>Next meeting on Thursday, www.example.com/room</li></ul>
<img class="is-picture" src="/files/picture/320x160/board.svg" data-name="board" data-id="board">
<script>document.body.remove()</script></div>`
