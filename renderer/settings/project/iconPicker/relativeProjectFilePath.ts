/**
 * Returns the path of a file relative to the project's folder, or undefined if the file is outside of it.
 * File dialogs may return another case and other slashes than the project's path.
 */
export function relativeProjectFilePath(folder: string, file: string): string | undefined {
  const prefix = `${folder.replace(/[\\/]+$/, '')}/`.replaceAll('\\', '/')
  const path = file.replaceAll('\\', '/')
  const isInside = path.slice(0, prefix.length).toLowerCase() === prefix.toLowerCase()
  return (isInside && path.slice(prefix.length)) || undefined
}
