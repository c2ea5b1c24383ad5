import { DEVELOPMENT } from '../src/rizi3/shell/config/devUrlHostProps.ts'

/** Somebody who can open memos in this host, or be mentioned in them. */
export interface Person {
  userId: string
  name: string
  color: string
}

export const people: readonly Person[] = [
  { userId: 'mei', name: '陈美玲', color: '#c2553d' },
  { userId: 'haruto', name: '佐藤 陽翔', color: '#2f6fb5' },
  { userId: 'anna', name: 'Anna Lindqvist', color: '#2f7d4f' },
  { userId: 'zeng', name: '曾伟', color: '#8a5cb8' },
  { userId: 'shan', name: '单雪', color: '#b5791f' },
  { userId: 'ouyang', name: '欧阳修文', color: '#27808a' },
  { userId: 'lv', name: '吕思远', color: '#a8457c' },
  { userId: 'yui', name: '鈴木 結衣', color: '#5b6bc0' },
  { userId: 'sakura', name: 'たかはし さくら', color: '#c0567a' },
  { userId: 'ken', name: 'ワトソン ケン', color: '#5f7a2c' },
  { userId: 'jose', name: 'José Álvarez', color: '#b0542a' },
  { userId: 'maeve', name: "Maeve O'Brien", color: '#3c7f6d' },
  { userId: 'chen-li', name: 'Li Chen', color: '#7a6a52' },
  { userId: 'bot', name: 'Release notes 2.0', color: '#68707c' },
]

/** Whoever opens the editor's page by itself, with `?user_name=` in its address. */
const developer: Person = { userId: DEVELOPMENT.userId, name: DEVELOPMENT.userName, color: '#68707c' }

/** Somebody without an account, who reads what everybody may see. */
export const guest: Person = { userId: 'guest', name: 'Anonymous reader', color: '' }

const TOKEN = /^dev-([\w-]+)-\w+$/

/** A fresh access token. Every token of a person stays good for as long as the host runs. */
export function newToken(person: Person): string {
  return `dev-${person.userId}-${Math.random().toString(36).slice(2, 10)}`
}

/** Whose access token this is, for the simulated servers. */
export function personOfToken(token: string): Person | undefined {
  if (token === DEVELOPMENT.token) return developer
  const userId = TOKEN.exec(token)?.[1]
  return people.find(person => person.userId === userId)
}

/** Everybody has one device. */
export const deviceOf = ({ userId }: Pick<Person, 'userId'>) => `device-${userId}`

/** A small portrait as a data address; the last few people have none, as in life. */
export function avatarOf(person: Person): string {
  if (people.indexOf(person) >= people.length - 3) return ''
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"><rect width="40" height="40" fill="${person.color}"/><g fill="#fff" fill-opacity=".85"><circle cx="20" cy="16" r="7"/><path d="M6 40a14 14 0 0 1 28 0z"/></g></svg>`
  return `data:image/svg+xml,${encodeURIComponent(drawing)}`
}
