type QueryValue = string | number | boolean | null | undefined

/**
 * Builds a path of the host's API. Inserted values are encoded, so that each stays a single segment:
 * apiPath`/api/threads/${id}`.
 */
export function apiPath(parts: TemplateStringsArray, ...values: (string | number)[]): string {
  return String.raw({ raw: parts }, ...values.map((value) => encodeURIComponent(value)))
}

/** Adds the parameters that have a value. Booleans are sent as 1 and 0. */
export function withQuery(path: string, query: Record<string, QueryValue>): string {
  const given = Object.entries(query).flatMap(([name, value]) => {
    if (value === undefined || value === null) return []
    return [[name, typeof value === 'boolean' ? (value ? '1' : '0') : String(value)]]
  })
  return given.length === 0 ? path : `${path}?${new URLSearchParams(given)}`
}

/** Removes undefined members, which hosts expect to be absent. */
export function definedOnly<T extends object>(members: T): T {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined)) as T
}
