/** The mark's name behind the key that a shared text keeps it under: marks that may overlap themselves add a hash. */
export function markName(key: string): string {
  return key.replace(/--[a-zA-Z0-9+/=]{8}$/, '')
}
