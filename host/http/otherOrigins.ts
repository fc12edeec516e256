import type { IncomingMessage, ServerResponse } from 'node:http'

/*
 * A browser that is paired with several hosts has its page from one of them. The others answer any page, since nobody
 * gets an answer without a token, a ticket or a pairing credential. No cookie ever counts: with `*`, browsers refuse
 * to show answers to requests that carried one.
 */

export function admitOtherOrigins(response: ServerResponse): void {
  response.setHeader('access-control-allow-origin', '*')
  response.setHeader('access-control-expose-headers', '*')
}

/** Browsers ask first whether they may send a request with a token. */
export function answerPreflight({ headers }: IncomingMessage, response: ServerResponse): void {
  response.writeHead(204, {
    'access-control-allow-methods': 'GET, POST, DELETE',
    // A wildcard would leave out the token's header.
    'access-control-allow-headers': headers['access-control-request-headers'] ?? '',
    'access-control-max-age': '7200',
    vary: 'access-control-request-headers',
    // Asked for where the page comes from further away than this machine.
    ...(headers['access-control-request-private-network'] && {
      'access-control-allow-private-network': 'true',
    }),
  })
  response.end()
}

/** Whether a page of another origin asks. Programs name none, and neither do browsers for the page's own reads. */
export function isFromOtherOrigin({ headers }: IncomingMessage): boolean {
  const { origin, host = '' } = headers
  if (origin === undefined) return false
  return !URL.canParse(origin) || new URL(origin).host !== host.toLowerCase()
}
