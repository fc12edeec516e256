/*
 * Arguments in one line: blanks part them, quotes keep them together. A backslash is special inside double quotes
 * only, so that a typed Windows path stays as it is, and an apostrophe inside a word is no quote.
 */

export function formatArguments(args: readonly string[]): string {
  return args
    .map((argument) =>
      argument === '' || /[\s"']/.test(argument) ? `"${argument.replace(/["\\]/g, '\\$&')}"` : argument,
    )
    .join(' ')
}

export function parseArguments(text: string): string[] {
  const args: string[] = []
  // A word is made of plain stretches and quoted ones. A quote that nobody closed reaches to the end.
  for (const [word] of text.matchAll(/(?:"(?:\\.|[^"\\])*(?:"|\\?$)|(?<=^|[\s=])'[^']*'|[^\s"])+/gs))
    args.push(
      word.replace(
        /"((?:\\.|[^"\\])*)(?:"|\\?$)|(?<=^|=)'([^']*)'/gs,
        (_quoted, inner?: string, plain?: string) => plain ?? (inner ?? '').replace(/\\(["\\])/g, '$1'),
      ),
    )
  return args
}
