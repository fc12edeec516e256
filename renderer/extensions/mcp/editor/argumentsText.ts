/*
 * Converts arguments from and to a single line. Spaces separate them, except inside quotes. A backslash is
 * special only inside double quotes, so that Windows paths work as typed, and an apostrophe inside a word
 * isn't a quote.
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
  // A word consists of plain and quoted parts. A double quote that isn't closed extends to the end.
  for (const [word] of text.matchAll(/(?:"(?:\\.|[^"\\])*(?:"|\\?$)|(?<=^|[\s=])'[^']*'|[^\s"])+/gs))
    args.push(
      word.replace(
        /"((?:\\.|[^"\\])*)(?:"|\\?$)|(?<=^|=)'([^']*)'/gs,
        (_quoted, inner?: string, plain?: string) => plain ?? (inner ?? '').replace(/\\(["\\])/g, '$1'),
      ),
    )
  return args
}
