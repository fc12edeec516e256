/** Hands the browser a file to save. */
export function offerDownload(content: BlobPart, name: string, type = ''): void {
  const url = URL.createObjectURL(new Blob([content], { type }))
  Object.assign(document.createElement('a'), { href: url, download: name }).click()
  URL.revokeObjectURL(url)
}
