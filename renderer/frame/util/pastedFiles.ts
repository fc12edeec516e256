/**
 * Returns the pasted files, or none if the text is meant: spreadsheets and word processors add a picture of
 * what they copy. Some systems add the names of copied files as text, which doesn't count.
 */
export function pastedFiles(data: DataTransfer): File[] {
  const listed = [...data.files]
  const files = listed.length > 0 ? listed : [...data.items].flatMap((item) => item.getAsFile() ?? [])
  const lines = data
    .getData('text/plain')
    .split(/\r?\n/)
    .filter((line) => line.trim() !== '')
  const isNameOfFile = (line: string) => files.some(({ name }) => line === name || line.endsWith(`/${name}`))
  return lines.every(isNameOfFile) ? files : []
}
