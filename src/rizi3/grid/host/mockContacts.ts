import type { GridPerson } from '../ui/cells/personField.ts'

/** Colleagues for tables of the standalone backend. */
export const MOCK_CONTACTS: readonly GridPerson[] = [
  { id: 'u_lin', name: '林晓', color: '#005EFF', avatarUrl: letterAvatar('#005EFF', '林') },
  { id: 'u_olivia', name: 'Olivia Brandt', color: '#00A7E9', avatarUrl: letterAvatar('#00A7E9', 'O') },
  { id: 'u_ren', name: '中村 蓮', color: '#7B61FF', avatarUrl: letterAvatar('#7B61FF', '中') },
  { id: 'u_zhou', name: '周宁', color: '#00B42A', avatarUrl: letterAvatar('#00B42A', '周') },
  { id: 'u_tomas', name: 'Tomás Rey', color: '#FF7D00', avatarUrl: letterAvatar('#FF7D00', 'T') },
  { id: 'u_he', name: '何静', color: '#F53F3F' },
  { id: 'u_aoi', name: '森 葵', color: '#14C9C9' },
  { id: 'u_priya', name: 'Priya Nair', color: '#D91AD9' },
  { id: 'u_emil', name: 'Emil Holm', color: '#F7BA1E' },
]

function letterAvatar(color: string, letter: string): string {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="48" height="48"><rect width="48" height="48" fill="${color}"/><text x="24" y="32" font-size="22" font-family="sans-serif" fill="#fff" text-anchor="middle">${letter}</text></svg>`
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`
}
