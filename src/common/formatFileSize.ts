const UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

/** The size of a file for people, such as "2.4 MB". */
export function formatFileSize(bytes: number): string {
  if (!(bytes > 0)) return '0 B'
  const step = Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), UNITS.length - 1)
  const size = bytes / 1024 ** step
  return `${size < 10 && step > 0 ? size.toFixed(1).replace('.0', '') : Math.round(size)} ${UNITS[step]}`
}
