const UNITS = ['B', 'KB', 'MB', 'GB']

/** The size of a file for people. A tenth of a unit is enough to use it. */
export function formatMemoFileSize(bytes: number | string): string {
  const size = typeof bytes === 'string' ? Number.parseInt(bytes, 10) || 0 : bytes
  const unit = [1, 2, 3].filter(power => size >= 1024 ** power / 10).length
  return (size / 1024 ** unit).toFixed(2).replace(/\.00$/, '') + UNITS[unit]
}
