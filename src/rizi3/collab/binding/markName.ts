/** The mark name of a Y.XmlText attribute key. y-tiptap adds a hash to the keys of marks that may overlap themselves. */
export function markName(key: string): string {
  return key.replace(/--[a-zA-Z0-9+/=]{8}$/, '')
}
