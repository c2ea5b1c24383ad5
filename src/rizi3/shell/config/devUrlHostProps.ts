import { isDevelopment } from '../environment.ts'

export const DEVELOPMENT = {
  userName: 'Developer',
  get wsUrl() {
    return `${location.origin}/collaboration`.replace(/^http/, 'ws')
  },
  device: 'PC',
  userUniId: 'developer_browser',
  docLocalId: 'development-memo',
  token: 'devtoken',
  deviceId: 'browser',
  userId: 'developer',
  orgId: 'development',
  documentId: 'development-memo',
  deviceType: 1,
  avatar: '',
}

/** A host configuration out of the page's address, for developers who open the page without a host. */
export function readDevUrlHostProps(): Record<string, unknown> | null {
  const parameters = new URLSearchParams(location.search)
  if (!isDevelopment() || !(parameters.has('doc_id') || parameters.has('user_name'))) return null
  return {
    ...DEVELOPMENT,
    docName: parameters.get('doc_name') ?? undefined,
    userName: parameters.get('user_name') || DEVELOPMENT.userName,
    wsUrl: parameters.get('ws_url') || DEVELOPMENT.wsUrl,
    userColor: parameters.get('user_color') ?? '',
    device: parameters.get('device') || DEVELOPMENT.device,
  }
}
