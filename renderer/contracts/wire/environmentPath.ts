/** Below it everything belongs to the environment's own host. */
export const environmentPath = (id: string) => `/api/environments/${encodeURIComponent(id)}/host`

export function parseEnvironmentPath(path: string): { id: string; rest: string } | undefined {
  const [, id, rest] = /^\/api\/environments\/([^/]+)\/host(\/.*)?$/.exec(path) ?? []
  return id === undefined ? undefined : { id, rest: rest ?? '/' }
}
