export type DiffLine = { text: string; hunk: string; oldNumber?: number; newNumber?: number }

/**
 * Yields the lines of a file that its unified diff contains. Inside a hunk, only the first character says
 * whether a line was added or removed. The rest of the line can be anything, even text that looks like a
 * header.
 */
export function* iterateDiffLines(diff: string): Generator<DiffLine> {
  let hunk = ''
  let [oldNumber, newNumber] = [0, 0]
  for (const line of diff.split(/\r?\n/)) {
    const header = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/.exec(line)
    if (header) [hunk, oldNumber, newNumber] = [line, Number(header[1]), Number(header[2])]
    else if (hunk && /^[ +-]/.test(line)) {
      yield {
        text: line.slice(1),
        hunk,
        ...(line[0] !== '+' && { oldNumber: oldNumber++ }),
        ...(line[0] !== '-' && { newNumber: newNumber++ }),
      }
    }
  }
}
