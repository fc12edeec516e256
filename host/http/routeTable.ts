/*
 * Checks all routes once while the table is built, then finds the route for each request by
 * comparing path segments. Rows are grouped by segment count and sorted with the fewest parameters
 * first, so the first row that fits both path and method wins. A path that fits only under another
 * method ends in a 405, and one that fits nowhere in a 404.
 */
import { RESERVED_PATHS } from '../../renderer/contracts/wire/names.ts'
import { HostError, notFound } from './hostError.ts'
import type { Route } from './route.ts'

export type MatchedRoute = { route: Route; params: Record<string, string> }

export type RouteTable = { match(method: string, path: string): MatchedRoute }

/** Matches requests to routes. Routes with fewer parameters take precedence. */
export function createRouteTable(routes: readonly Route[]): RouteTable {
  const byLength = new Map<number, { route: Route; segments: string[] }[]>()
  const known = new Set<string>()
  for (const route of routes) {
    // Parameter names are dropped, so `GET /a/:id` and `GET /a/:name` both become `GET /a/:` and
    // count as duplicates. Otherwise the order of registration would decide which one answers.
    const shape = `${route.method} ${route.path.replace(/:\w+/g, ':')}`
    if (known.has(shape)) throw new Error(`Two routes answer ${shape}`)
    known.add(shape)
    if (!isReservedPath(route.path)) throw new Error(`${route.path} belongs to the page, not to the host`)
    const segments = route.path.split('/')
    const rows = byLength.get(segments.length)
    if (rows) rows.push({ route, segments })
    else byLength.set(segments.length, [{ route, segments }])
  }
  const parameters = (segments: string[]) => segments.filter((segment) => segment.startsWith(':')).length
  for (const rows of byLength.values()) rows.sort((a, b) => parameters(a.segments) - parameters(b.segments))

  return {
    match(method, path) {
      const asked = path.split('/')
      let otherMethod = false
      for (const { route, segments } of byLength.get(asked.length) ?? []) {
        const params = matchSegments(segments, asked)
        if (!params) continue
        if (route.method === method) return { route, params }
        // The search goes on, because a later row may fit the same path with the right method.
        otherMethod = true
      }
      if (otherMethod) throw new HostError(405, 'method_not_allowed', `This path doesn't support ${method}.`)
      throw notFound('This host has nothing at that path.')
    },
  }
}

/**
 * Whether the path belongs to the host's API. All other paths belong to the client's page, except `/ws`,
 * where clients open their event sockets.
 */
export function isReservedPath(path: string): boolean {
  return RESERVED_PATHS.some((reserved) => path.startsWith(reserved))
}

function matchSegments(segments: string[], asked: string[]): Record<string, string> | undefined {
  const params: Record<string, string> = {}
  for (const [index, segment] of segments.entries()) {
    // The index is in range because `match` only compares rows with as many segments as the path.
    const given = asked[index]!
    if (!segment.startsWith(':')) {
      if (segment !== given) return undefined
      continue
    }
    // An empty segment, such as the last one of `/a/`, doesn't fill a parameter.
    if (given === '') return undefined
    try {
      params[segment.slice(1)] = decodeURIComponent(given)
    } catch {
      throw new HostError(400, 'invalid_path', 'An ID in the path is not encoded properly.')
    }
  }
  return params
}
