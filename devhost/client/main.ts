import './host.css'
import { rooms } from './rooms.ts'

const list = document.getElementById('rooms')!
const place = document.getElementById('room')!
let leave = () => {}

for (const room of rooms) {
  const link = document.createElement('a')
  link.href = `#${room.id}`
  link.textContent = room.title
  list.append(link)
}

async function enter() {
  const [id] = location.hash.slice(1).split('/')
  const room = rooms.find(each => each.id === id) ?? rooms[0]
  leave()
  place.replaceChildren()
  for (const link of list.querySelectorAll('a')) {
    link.toggleAttribute('aria-current', link.hash === `#${room?.id}`)
  }
  if (room) leave = await room.open(place)
}

addEventListener('hashchange', enter)
void enter()
