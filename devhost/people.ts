import { DEVELOPMENT } from '../src/rizi3/shell/config/devUrlHostProps.ts'

/** Somebody who can open memos in this host, or be mentioned in them. */
export interface Person {
  /** Names them in addresses, in tokens and to tests. */
  key: string
  /** Tells nothing about them, as in the real app: where a page shows it, a name is missing. */
  userId: string
  name: string
  color: string
}

export const people: readonly Person[] = [
  { key: 'mei', userId: '4641603982383516983', name: '陈美玲', color: '#c2553d' },
  { key: 'haruto', userId: '1445363681616962640', name: '佐藤 陽翔', color: '#2f6fb5' },
  { key: 'anna', userId: '8574918311415852851', name: 'Anna Lindqvist', color: '#2f7d4f' },
  { key: 'zeng', userId: '1868196408185819179', name: '曾伟', color: '#8a5cb8' },
  { key: 'shan', userId: '6375270654777870840', name: '单雪', color: '#b5791f' },
  { key: 'ouyang', userId: '2980241222855773941', name: '欧阳修文', color: '#27808a' },
  { key: 'lv', userId: '1792723338049442008', name: '吕思远', color: '#a8457c' },
  { key: 'yui', userId: '4856957380441106266', name: '鈴木 結衣', color: '#5b6bc0' },
  { key: 'sakura', userId: '3219724388333390735', name: 'たかはし さくら', color: '#c0567a' },
  { key: 'ken', userId: '6082513832886728665', name: 'ワトソン ケン', color: '#5f7a2c' },
  { key: 'jose', userId: '1545198181100374566', name: 'José Álvarez', color: '#b0542a' },
  { key: 'maeve', userId: '6215389816265151663', name: "Maeve O'Brien", color: '#3c7f6d' },
  { key: 'chen-li', userId: '6816497446257569881', name: 'Li Chen', color: '#7a6a52' },
  { key: 'bot', userId: '6377197318101497525', name: 'Release notes 2.0', color: '#68707c' },
]

/** Whoever opens the editor's page by itself, with `?user_name=` in its address. */
const developer: Person = {
  key: 'developer',
  userId: DEVELOPMENT.userId,
  name: DEVELOPMENT.userName,
  color: '#68707c',
}

/** Somebody without an account, who reads what everybody may see. */
export const guest: Person = { key: 'guest', userId: 'guest', name: 'Anonymous reader', color: '' }

const TOKEN = /^dev-([\w-]+)-\w+$/

/** A fresh access token. Every token of a person stays good for as long as the host runs. */
export function newToken(person: Person): string {
  return `dev-${person.key}-${Math.random().toString(36).slice(2, 10)}`
}

/** Whose access token this is, for the simulated servers. */
export function personOfToken(token: string): Person | undefined {
  if (token === DEVELOPMENT.token) return developer
  const key = TOKEN.exec(token)?.[1]
  return people.find(person => person.key === key)
}

/** Everybody has one device. */
export const deviceOf = ({ userId }: Pick<Person, 'userId'>) => `device-${userId}`

/** A small portrait as a data address; the last few people have none, as in life. */
export function avatarOf(person: Person): string {
  if (people.indexOf(person) >= people.length - 3) return ''
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"><rect width="40" height="40" fill="${person.color}"/><g fill="#fff" fill-opacity=".85"><circle cx="20" cy="16" r="7"/><path d="M6 40a14 14 0 0 1 28 0z"/></g></svg>`
  return `data:image/svg+xml,${encodeURIComponent(drawing)}`
}
