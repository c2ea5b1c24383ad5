const [KB, MB] = [1024, 1024 ** 2]

/** The size of a file for people, such as "2.4 MB". */
export function formatFileSize(bytes: number): string {
  if (!(bytes >= KB)) return `${Math.max(bytes || 0, 0)} B`
  return bytes < MB ? `${(bytes / KB).toFixed(1)} KB` : `${(bytes / MB).toFixed(1)} MB`
}
