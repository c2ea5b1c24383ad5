/** What a host sent, without the members that it left empty: many hosts write `null` for those. */
export function withoutNulls<Content extends object>(content: Content): Content {
  return Object.fromEntries(Object.entries(content).filter(([, value]) => value !== null)) as Content
}
