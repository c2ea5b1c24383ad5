/** The pages that the app ships, by the name of their HTML file. */
export const PAGES = ['index', 'memo2', 'rich_note', 'email', 'pdf_viewer'] as const

export type PageName = (typeof PAGES)[number]

/** Pages that talk to the native app through the bridge object, which must exist before their own scripts run. */
export const PAGES_WITH_BRIDGE: readonly PageName[] = ['index', 'memo2', 'email']
