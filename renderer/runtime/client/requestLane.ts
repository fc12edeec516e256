/**
 * `control` is for tokens, tickets and messages to agents, `interactive` for requests that the user waits
 * for, and `background` for reads that can be delayed.
 */
export type RequestLane = 'control' | 'interactive' | 'background'

/**
 * Procedures that the window calls by itself, such as periodically, or for links and images that it shows.
 * They may be delayed, because the user isn't waiting for them.
 */
const backgroundProcedures: ReadonlySet<unknown> = new Set([
  'getProviderUsage',
  'refreshProviderUsage',
  'getLatestAgentVersion',
  'ghPollPullRequests',
  'gitWorktreeStatusBatch',
  'gitWorktreeSourceBranchBatch',
  'resolveLinkMetadata',
  'fetchImage',
])

const backgroundPosts: ReadonlySet<string> = new Set([
  '/api/files/image-ticket',
  '/api/profile/core-stats',
  '/api/profile/token-stats',
])

const backgroundReads: ReadonlySet<string> = new Set([
  '/api/files/image',
  '/api/files/media',
  '/api/host-update',
  '/api/host/update',
])

export function classifyRequestLane(method: string, path: string, body?: unknown): RequestLane {
  const route = path.split('?', 1)[0] ?? ''
  if (method.toUpperCase() !== 'POST') {
    const slashCommands = route.startsWith('/api/agents/') && route.endsWith('/slash-commands')
    return backgroundReads.has(route) || slashCommands ? 'background' : 'interactive'
  }
  if (isControlPath(route) || isWordToAgent(route)) return 'control'
  if (route === '/api/git/call') {
    const procedure = typeof body === 'object' && body !== null && 'procedure' in body && body.procedure
    return backgroundProcedures.has(procedure) ? 'background' : 'interactive'
  }
  return backgroundPosts.has(route) ? 'background' : 'interactive'
}

/**
 * Whether the request sends a message to an agent, or a command about its thread. These must not wait behind
 * any reads.
 */
const isWordToAgent = (route: string) =>
  route === '/api/threads/start' ||
  /^\/api\/threads\/[^/]+\/(?:command|send|interrupt|steer\/set|requests\/resolve)$/.test(route)

/**
 * Whether the request is for a token or a socket's ticket. This includes sockets to device previews and to
 * machines behind the host.
 */
function isControlPath(route: string): boolean {
  return route === '/oauth/token' || route === '/api/auth/refresh' || route.endsWith('/websocket-ticket')
}
