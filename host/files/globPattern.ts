/**
 * A test for paths with `/`, from patterns as editors use them to exclude files: `*` and `?` within a name, `**` over
 * folders, `{a,b}` for choices. A pattern that fits a folder fits all that is in it.
 */
export function globPattern(patterns: readonly string[]): (path: string) => boolean {
  const sources = patterns.map((pattern) => toSource(pattern.replace(/^\/+|\/+$/g, ''))).filter(Boolean)
  if (sources.length === 0) return () => false
  const expression = new RegExp(`^(?:${sources.join('|')})(?:/|$)`, 's')
  return (path) => expression.test(path)
}

const PARTS = /\*\*\/|\*\*|\*|\?|\{([^{}]*)\}|[^*?{]+|\{/g

function toSource(pattern: string): string {
  return pattern.replace(PARTS, (part, choices: string | undefined) => {
    if (choices !== undefined) return `(?:${choices.split(',').map(toSource).join('|')})`
    switch (part) {
      case '**/':
        return '(?:.*/)?'
      case '**':
        return '.*'
      case '*':
        return '[^/]*'
      case '?':
        return '[^/]'
      default:
        return part.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
    }
  })
}
