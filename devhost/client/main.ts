import './host.css'
import { rooms } from './rooms.ts'
import { themeSwitch } from './themeSwitch.ts'

const list = document.getElementById('rooms')!
const place = document.getElementById('room')!

for (const room of rooms) {
  const link = document.createElement('a')
  link.href = `#${room.id}`
  link.textContent = room.title
  list.append(link)
}

document.getElementById('rooms')!.after(themeSwitch())

let leave: Promise<() => void> = Promise.resolve(() => {})

function enter() {
  const [id] = location.hash.slice(1).split('/')
  const room = rooms.find(each => each.id === id) ?? rooms[0]
  for (const link of list.querySelectorAll('a')) {
    const isHere = link.hash === `#${room.id}`
    link.ariaCurrent = isHere ? 'page' : null
    if (isHere) link.scrollIntoView({ block: 'nearest', inline: 'center' })
  }
  // One after the other: a room that is still opening is left as soon as it is open.
  leave = leave.then(async leaveLast => {
    leaveLast()
    place.replaceChildren()
    try {
      return await room.open(place)
    } catch (error) {
      console.error(error)
      place.textContent = `This room can't be opened: ${(error as Error).message}`
      return () => {}
    }
  })
}

addEventListener('hashchange', enter)
enter()
