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

/** Matches a link or an image in Markdown. If the address is a file's path, it may contain spaces. */
const LINK = /(?<![\w)\]])!?\[([^[\]\n]+)\]\((?:(?:[^()\s]|\([^()\s]*\))+|[^()\s]*[/\\][^()\n]*)\)/g
const BOLD = /(?<![^\s("'“[])\*\*(?=[^\s*/])(.+?)(?<=\S)\*\*(?![\w/*`])/g
