/**
 * Returns undefined for a file outside the folder. File dialogs may return another case and other slashes
 * than the project's path.
 */
export function relativeProjectFilePath(folder: string, file: string): string | undefined {
  const prefix = `${folder.replace(/[\\/]+$/, '')}/`.replaceAll('\\', '/')
  const path = file.replaceAll('\\', '/')
  const isInside = path.slice(0, prefix.length).toLowerCase() === prefix.toLowerCase()
  return (isInside && path.slice(prefix.length)) || undefined
}
