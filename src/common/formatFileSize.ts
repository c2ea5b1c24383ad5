/** The size of a file for people, such as "2.4 MB". */
export function formatFileSize(bytes: number): string {
  if (!(bytes > 0)) return '0 B'
  if (bytes < 1024) return `${bytes} B`
  const kilobytes = bytes / 1024
  return kilobytes < 1024 ? `${kilobytes.toFixed(1)} KB` : `${(kilobytes / 1024).toFixed(1)} MB`
}
