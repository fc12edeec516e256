/** What a line written in Markdown says, for places that show plain text: `**` in a path and `a[0](b)` stay. */
export function plainWords(line: string): string {
  return line
    .replace(LINK, '$1')
    .replace(BOLD, '$1')
    .replace(/(?<!`)`([^`\n]+)`(?!`)/g, '$1')
}

/** The address of a file may hold blanks. */
const LINK = /(?<![\w)\]])!?\[([^[\]\n]+)\]\((?:(?:[^()\s]|\([^()\s]*\))+|[^()\s]*[/\\][^()\n]*)\)/g
const BOLD = /(?<![^\s("'“[])\*\*(?=[^\s*/])(.+?)(?<=\S)\*\*(?![\w/*`])/g
