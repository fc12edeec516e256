/** How long the content stays available. Phones only read it once the user has agreed to the download. */
const KEPT_MS = 5 * 60_000

export function offerDownload(content: BlobPart, name: string, type = ''): void {
  const url = URL.createObjectURL(new Blob([content], { type }))
  Object.assign(document.createElement('a'), { href: url, download: name }).click()
  setTimeout(() => URL.revokeObjectURL(url), KEPT_MS)
}
