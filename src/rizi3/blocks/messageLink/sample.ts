import { block, type Sample } from '../../editing/content/sample.ts'

const values = {
  href: 'https://chat.orvik.com/copylink/team-talk',
  linkId: 'team-talk',
  displayMode: 'card',
  status: 0,
  msgCount: 3,
  source: { taskType: 3, groupName: 'Osaka office', parentGroupName: '', users: [] },
  preview: {
    id: 'message-1',
    kind: 'text',
    authorName: '佐藤 陽翔',
    avatarUrl: '',
    createTime: 1_767_258_000_000,
    text: 'The badges are ready. You can pick them up at the desk downstairs from nine on.',
    imageUrl: '',
    href: '',
    linkId: '',
    durationSeconds: 0,
  },
}

export const messageLinks: Sample = {
  content: [
    block('messageLinkBlot', [], values),
    block('messageLinkBlot', [], { ...values, displayMode: 'title', msgCount: 1 }),
  ],
  nodes: {
    messageLinkBlot: {
      markdown: '[3 messages from Osaka office](<https://chat.orvik.com/copylink/team-talk>)',
    },
  },
}
