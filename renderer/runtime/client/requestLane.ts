/** `control`: tokens, tickets, and what users tell agents. `interactive`: what a user waits for. `background`: reads that may wait. */
export type RequestLane = 'control' | 'interactive' | 'background'

/** Calls that the window makes on its own clock, so that nobody waits for a single one of them. */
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

/** To send, start, stop, steer, queue and answer must not wait behind anything that is read. */
const isWordToAgent = (route: string) =>
  route === '/api/threads/start' ||
  /^\/api\/threads\/[^/]+\/(?:command|send|interrupt|steer\/set|requests\/resolve)$/.test(route)

/** Besides the host's own ticket, those of its environments and device previews open sockets too. */
function isControlPath(route: string): boolean {
  return route === '/oauth/token' || route === '/api/auth/refresh' || route.endsWith('/websocket-ticket')
}
