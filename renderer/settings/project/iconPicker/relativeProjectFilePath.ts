/** None for a file outside the folder. Dialogs may spell a path in another case, and with other slashes. */
export function relativeProjectFilePath(folder: string, file: string): string | undefined {
  const prefix = `${folder.replace(/[\\/]+$/, '')}/`.replaceAll('\\', '/')
  const path = file.replaceAll('\\', '/')
  const isInside = path.slice(0, prefix.length).toLowerCase() === prefix.toLowerCase()
  return (isInside && path.slice(prefix.length)) || undefined
}
