import type { HostProps } from '../../shell/config/hostProps.ts'

/** Names the memo format of this build. Servers and the app compare it with theirs. */
export const MEMO_FORMAT_VERSION = '1'

/** How a memo's collaboration connection is made. */
export interface ConnectionConfig {
  url: string
  /** The memo's local id; names its document on the server. */
  name: string
  token: string
  parameters: ConnectionParameters
}

interface ConnectionParameters {
  userId: string
  orgId: string
  fromType?: number
  workspaceId?: string
  parentId?: string
  notebookId?: string
  deviceId?: string
  deviceType?: number
  version?: string
}

/** What is missing for a connection. The first two may still come with a later host configuration. */
export type MissingForConnection = 'token' | 'socket address' | 'document'

type ConnectionConfigResult =
  | { success: true; config: ConnectionConfig }
  | { success: false; error: MissingForConnection; isEmpty: boolean }

/** Takes the settings of a memo's connection from the host's configuration. */
export function buildConnectionConfig(token: string | null, props: HostProps): ConnectionConfigResult {
  const missing = (error: MissingForConnection): ConnectionConfigResult => ({
    success: false,
    error,
    isEmpty: !props.wsUrl && !props.docLocalId,
  })
  if (!token) return missing('token')
  if (!props.wsUrl) return missing('socket address')
  if (!props.docLocalId) return missing('document')
  const { userId, orgId, fromType, workspaceId, notebookId, deviceId, deviceType } = props
  return {
    success: true,
    config: {
      url: props.wsUrl,
      name: props.docLocalId,
      token,
      parameters: {
        userId,
        orgId,
        fromType,
        workspaceId,
        parentId: props.parentId || notebookId,
        notebookId,
        deviceId,
        deviceType,
        version: props.version || props.appVersion,
      },
    },
  }
}

/** The address that a memo's socket opens. */
export function socketAddress({ url, parameters }: ConnectionConfig, clientId: string): string {
  return withQuery(url, {
    userId: parameters.userId,
    orgId: parameters.orgId,
    clientId,
    deviceid: parameters.deviceId || undefined,
    devicetype: parameters.deviceType?.toString(),
    version: parameters.version || undefined,
    memoVer: MEMO_FORMAT_VERSION,
    fromType: fromTypeQuery(parameters.fromType),
    workspaceId: parameters.workspaceId || undefined,
    parentId: parameters.parentId || undefined,
    notebookId: parameters.notebookId || undefined,
  })
}

/** The address with these query parameters; an undefined one leaves what the address has, null takes it out. */
export function withQuery(address: string, parameters: Record<string, string | null | undefined>): string {
  const url = new URL(address)
  for (const [name, value] of Object.entries(parameters)) {
    if (value === null) url.searchParams.delete(name)
    else if (value !== undefined) url.searchParams.set(name, value)
  }
  return url.href
}

function fromTypeQuery(fromType: number | undefined): string | undefined {
  return fromType && fromType > 0 ? String(fromType) : undefined
}
