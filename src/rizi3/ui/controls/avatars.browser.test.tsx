import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { Avatar } from './Avatar.tsx'
import { AvatarStack, avatarsThatFit } from './AvatarStack.tsx'

test('an avatar shows a short text, the first letter of a name, or an empty head', async () => {
  const { container } = await render(
    <>
      <Avatar src="ab" name="Jonas Weber" />
      <Avatar name=" li" />
      <Avatar src="data:," name="Jonas Weber" />
      <Avatar name=" " />
    </>,
  )
  const marks = () => [...container.children].map(each => each.getAttribute('data-mark'))
  // The third one has a picture that can't be loaded.
  await expect.poll(marks).toEqual(['AB', 'L', 'J', null])
  expect(container.lastElementChild!.querySelector('svg')).not.toBeNull()
})

test('a stack shows the first people and counts the others', async () => {
  const users = Array.from({ length: 8 }, (_, index) => ({ userId: `${index}`, name: `Person ${index}` }))
  const { container } = await render(<AvatarStack users={users} total={12} />)
  expect(container.querySelectorAll('.richkit-avatar')).toHaveLength(5)
  expect(container).toHaveTextContent('+7')
  expect(avatarsThatFit(70, 24, 6, 8, 8, 5)).toBe(2)
  expect(avatarsThatFit(70, 24, 6, 3, 3, 5)).toBe(3)
})
