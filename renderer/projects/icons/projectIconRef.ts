/** The parsed value of a project's `icon`. */
export type ProjectIconRef =
  | { kind: 'auto' }
  | { kind: 'lucide'; name: string; color?: string }
  | { kind: 'file'; path: string }

/**
 * Parses a project's icon. The text may come from another machine, so paths of files outside the project are
 * rejected.
 */
export function parseProjectIconRef(text: string | null | undefined): ProjectIconRef | undefined {
  if (text === 'auto') return { kind: 'auto' }
  const [, name, color] = /^lucide:([a-z0-9-]+)(?::([a-z0-9-]+))?$/.exec(text ?? '') ?? []
  if (name) return { kind: 'lucide', name, ...(color && { color }) }
  const path = text?.startsWith('file:') ? text.slice('file:'.length) : ''
  return staysInsideProject(path) ? { kind: 'file', path } : undefined
}

export function staysInsideProject(path: string): boolean {
  return (
    !/^[a-z]:|[\\\0]/i.test(path) && path.split('/').every((segment) => segment !== '' && segment !== '..')
  )
}

export const lucideIconRef = (name: string, color?: string) =>
  color ? `lucide:${name}:${color}` : `lucide:${name}`
export const fileIconRef = (path: string) => `file:${path}`
