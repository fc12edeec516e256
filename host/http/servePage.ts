import { existsSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { join } from 'node:path'
import sirv from 'sirv'

/**
 * Serves the built client. Every path that is no file is a place in the client and gets the page, except below
 * `assets/`: an old page that asks for a file of its build must learn that it is gone.
 */
export function createPageServer(folder: string): RequestListener {
  const files = sirv(folder, {
    // Looks at the disk each time, so a new build is served without a restart.
    dev: true,
    etag: true,
    setHeaders(response, path) {
      response.setHeader('x-content-type-options', 'nosniff')
      // A page that shows this one in a frame could make people click on what they don't see.
      response.setHeader('content-security-policy', "frame-ancestors 'self'")
      response.setHeader(
        'cache-control',
        path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
      )
    },
  })
  return (request, response) => {
    const refuse = (status: number, text: string) => {
      response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8' }).end(text)
    }
    if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(405, 'Method not allowed')
    files(request, response, () => {
      if ((request.url ?? '').startsWith('/assets/')) return refuse(404, 'Not found')
      if (!existsSync(join(folder, 'index.html'))) {
        return refuse(503, 'The client is not built yet. Stop the host and run npm start.')
      }
      request.url = '/'
      // sirv remembers the address it parsed.
      delete (request as { _parsedUrl?: unknown })._parsedUrl
      files(request, response)
    })
  }
}
