/** "512 B", "1.5 KB" or "20.0 MB". */
export function fileSize(size: number | undefined): string {
  if (size === undefined || !Number.isFinite(size) || size < 0) return '大小未知'
  // 1,023 stays "1023 B", while 1,536 / 1,024 gives "1.5 KB" and 2 ** 20 gives "1.0 MB".
  if (size < 1_024) return `${size} B`
  return size < 2 ** 20 ? `${(size / 1_024).toFixed(1)} KB` : `${(size / 2 ** 20).toFixed(1)} MB`
}
