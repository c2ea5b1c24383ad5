import { testStories } from '../testing/randomStoriesForTests.ts'

const UNHELPFUL = { mintsIds: true, bareReplays: true }

testStories('whatever happens on the way, everybody ends with the same table', [
  ['keeps our ids and repeats its answers', {}],
  ['names everything itself and repeats only that it succeeded', UNHELPFUL],
  ['says only what it has to', { isTerse: true }],
  ['says less than it should', { ...UNHELPFUL, isTerse: true }],
])
