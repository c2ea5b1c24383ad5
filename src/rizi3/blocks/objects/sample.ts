import { block, heading, type Sample } from '../../editing/content/sample.ts'

const content =
  'We can hand over the keys on January 12 at ten. Please bring the signed lease and one badge photo for everybody who works on this floor.'

export const objectCards: Sample = {
  content: [
    heading(2, 'Cards'),
    block('mailBlot', [], {
      title: 'Keys and badges for the fourth floor',
      content,
      emailId: 'mail-1',
      type: '7',
    }),
    block('memoBlot', [], {
      title: '大阪オフィス 座席表',
      content: '四階の二十四席。運河側の八席は静かな席、入口の長机は来客用です。',
      type: 13,
    }),
    block('memoLinkBlot', [], {
      memoId: '0123456789abcdef01234567',
      title: 'Budget and contracts',
      summary: 'What the office costs',
    }),
    block('flowBlot', [], {
      title: 'Lease approval',
      content: 'Two signatures are missing',
      roomId: 'room-1',
    }),
    block('sopBlot', [], { title: 'Opening an office', content: '14 steps', sopId: 'sop-1' }),
    block('surveyBlot', [], {
      title: 'Where do you want to sit?',
      content: 'Window, canal or long table',
      surveyId: 'survey-1',
      creatorName: 'Anna Lindqvist',
      deadlineTime: '4102444800000',
      isAnonymous: 'true',
    }),
  ],
  nodes: {
    mailBlot: { markdown: null },
    memoBlot: { markdown: '[memo: 大阪オフィス 座席表]()' },
    memoLinkBlot: { markdown: '[Budget and contracts](memo://0123456789abcdef01234567)' },
    flowBlot: { markdown: '[flow: Lease approval]()' },
    sopBlot: { markdown: '[sop: Opening an office]()' },
    surveyBlot: { markdown: '[Survey] Where do you want to sit?' },
  },
}
