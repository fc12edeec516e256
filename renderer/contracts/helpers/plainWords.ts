/**
 * Removes Markdown from a line, for places that show plain text. Keeps `**` in paths, and code such as
 * `a[0](b)`.
 */
export function plainWords(line: string): string {
  return line
    .replace(LINK, '$1')
    .replace(BOLD, '$1')
    .replace(/(?<!`)`([^`\n]+)`(?!`)/g, '$1')
}

/** The address of a link to a file may contain spaces. */
const LINK = /(?<![\w)\]])!?\[([^[\]\n]+)\]\((?:(?:[^()\s]|\([^()\s]*\))+|[^()\s]*[/\\][^()\n]*)\)/g
const BOLD = /(?<![^\s("'“[])\*\*(?=[^\s*/])(.+?)(?<=\S)\*\*(?![\w/*`])/g
