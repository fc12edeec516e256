import type { IncomingMessage, ServerResponse } from 'node:http'

/*
 * A browser that is paired with several hosts loads the page from one of them and calls the others across
 * origins. Any origin is allowed, because every answer requires a token, a ticket or a pairing credential.
 * Cookies are never used: with `*`, browsers withhold answers to requests with credentials.
 */

export function admitOtherOrigins(response: ServerResponse): void {
  response.setHeader('access-control-allow-origin', '*')
  response.setHeader('access-control-expose-headers', '*')
}

/** Answers the CORS preflight that browsers send before a request with a token. */
export function answerPreflight({ headers }: IncomingMessage, response: ServerResponse): void {
  response.writeHead(204, {
    'access-control-allow-methods': 'GET, POST, DELETE',
    // A wildcard wouldn't cover the `authorization` header, so list the requested headers.
    'access-control-allow-headers': headers['access-control-request-headers'] ?? '',
    'access-control-max-age': '7200',
    vary: 'access-control-request-headers',
    // Browsers ask for this permission when a page from the internet calls a private network, or a page from
    // a private network calls the browser's own machine.
    ...(headers['access-control-request-private-network'] && {
      'access-control-allow-private-network': 'true',
    }),
  })
  response.end()
}

/**
 * Whether the request comes from a page of another origin. Other programs send no `Origin` header, and
 * browsers omit it when a page reads from its own origin.
 */
export function isFromOtherOrigin({ headers }: IncomingMessage): boolean {
  const { origin, host = '' } = headers
  if (origin === undefined) return false
  return !URL.canParse(origin) || new URL(origin).host !== host.toLowerCase()
}
