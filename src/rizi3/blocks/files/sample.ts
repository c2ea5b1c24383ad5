import { block, heading, type Sample } from '../../editing/content/sample.ts'

export const files: Sample = {
  content: [
    heading(2, 'Files, films and sound'),
    block('fileCard', [], {
      url: 'https://files.orvik.com/Floor plan, fourth floor.pdf',
      fileName: 'Floor plan, fourth floor.pdf',
      fileSize: 2_516_582,
      fileId: 'floor-plan',
    }),
    block('video', [], {
      url: 'https://files.orvik.com/tour.mp4',
      fileName: 'A tour of the office.mp4',
      fileSize: 48_234_496,
      fileId: 'tour',
      thumbnailUrl: '/files/picture/640x360/The tour.svg',
      desc: 'Recorded in January',
    }),
    block('audioBlot', [], {
      url: 'https://files.orvik.com/interview.mp3',
      fileName: 'Interview.mp3',
      fileId: 'interview',
      size: '3145728',
      expireTime: 0,
      duration: '3:12',
      cardStyle: 'file',
    }),
    block('audioBlot', [], {
      url: 'https://files.orvik.com/voice.mp3',
      username: '佐藤 陽翔',
      fileId: 'voice',
      duration: '0:05',
    }),
  ],
  nodes: {
    fileCard: { markdown: '[📎 Floor plan, fourth floor.pdf](https://files.orvik.com/Floor%20plan' },
    video: { markdown: '[🎬 A tour of the office.mp4]' },
    audioBlot: { markdown: '[🎵 Interview.mp3]' },
  },
}
