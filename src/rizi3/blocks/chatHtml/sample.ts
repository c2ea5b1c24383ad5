import { block, heading, type Sample } from '../../editing/content/sample.ts'

const html = `<div class="chat"><b>Mei</b>: The floor plan is ready<div class="is-video" data-name="Tour.mp4"
 data-id="tour" src="/files/film/tour.mp4"></div><span class="is-audio" id="voice"><span class="audio-btn"
 src="/files/sound/voice.wav"></span><span class="time">0:05</span></span></div>`

export const chatHtml: Sample = {
  content: [heading(3, 'A message of an older app'), block('customBlot', [], { html })],
  nodes: { customBlot: { markdown: 'The floor plan is ready' } },
}
