/**
 * Returns the pasted files. Returns none if there is also text, because spreadsheets and word processors add
 * a picture of the text that they copy. Text that only lists the names of the files doesn't count.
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
