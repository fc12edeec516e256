type QueryValue = string | number | boolean | null | undefined

/** A path of the host's API in which every inserted value stays one segment: apiPath`/api/threads/${id}`. */
export function apiPath(parts: TemplateStringsArray, ...values: (string | number)[]): string {
  return String.raw({ raw: parts }, ...values.map((value) => encodeURIComponent(value)))
}

/** Adds what has a value; flags travel as 1 and 0. */
export function withQuery(path: string, query: Record<string, QueryValue>): string {
  const given = Object.entries(query).flatMap(([name, value]) => {
    if (value === undefined || value === null) return []
    return [[name, typeof value === 'boolean' ? (value ? '1' : '0') : String(value)]]
  })
  return given.length === 0 ? path : `${path}?${new URLSearchParams(given)}`
}

/** Drops the members without a value, as hosts expect of optional ones. */
export function definedOnly<T extends object>(members: T): T {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined)) as T
}
