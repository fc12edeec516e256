/*
 * A host forwards requests to other hosts that it has installed, called environments. The path of a request
 * must not lead out of its environment, even if a server behind this one decodes `..` or slashes in it.
 */

const PREFIX = '/api/environments/'
const ENVIRONMENT_ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,127}$/

/** Requests below this path are forwarded to the host that was installed on another machine. */
export const environmentPath = (id: string) => `${PREFIX}${encodeURIComponent(id)}/proxy`

export type EnvironmentProxyPathMatch =
  | { kind: 'match'; environmentId: string; rawChildPath: string; rawQuery: string }
  | { kind: 'invalid'; reason: 'shape' | 'traversal' }

/**
 * Parses the path of a request, still encoded. Undefined if the request isn't meant to be forwarded to
 * another host.
 */
export function parseEnvironmentProxyPath(request: string): EnvironmentProxyPathMatch | undefined {
  const queryAt = request.indexOf('?')
  const path = queryAt < 0 ? request : request.slice(0, queryAt)
  if (!path.startsWith(PREFIX)) return undefined
  const rest = path.slice(PREFIX.length)
  const slash = rest.indexOf('/')
  if (slash < 1) return undefined

  const environmentId = rest.slice(0, slash)
  const [first = ''] = rest.slice(slash + 1).split('/', 1)
  if (first !== 'proxy') {
    return isDotSegment(first) || /%2f|%5c|%2e/i.test(first)
      ? { kind: 'invalid', reason: 'shape' }
      : undefined
  }
  if (!ENVIRONMENT_ID.test(environmentId)) return { kind: 'invalid', reason: 'shape' }

  const rawChildPath = rest.slice(slash + 1 + first.length) || '/'
  if (isUnsafeProxyChildPath(rawChildPath)) return { kind: 'invalid', reason: 'traversal' }
  return {
    kind: 'match',
    environmentId,
    rawChildPath,
    rawQuery: queryAt < 0 ? '' : request.slice(queryAt + 1),
  }
}

function isUnsafeProxyChildPath(path: string): boolean {
  if (!path.startsWith('/') || path.startsWith('//')) return true
  // Dots and slashes may be encoded several times (`%25…`). Each server on the way decodes only once, so only
  // the last one would recognize them.
  if (/\\|%(25)*(2f|5c)|%(25)+2e/i.test(path)) return true
  if (/[\u0000-\u001f\u007f]/.test(path)) return true
  return path.split('/').some((segment) => isDotSegment(segment.replaceAll(/%2e/gi, '.')))
}

function isDotSegment(segment: string): boolean {
  return segment === '.' || segment === '..'
}
