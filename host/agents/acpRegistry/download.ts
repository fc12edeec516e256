import { HostError } from '../../http/hostError.ts'
import { whyUnreached } from '../../proxy/whyUnreached.ts'
import { withTimeLimit } from '../../withTimeLimit.ts'

type Limits = { maxBytes: number; timeoutMs: number; signal: AbortSignal }

const MAX_REDIRECTS = 5

/**
 * Downloads a file. Only uses HTTPS, except from this machine itself, because the file may decide which
 * programs the host runs. This also applies to redirects.
 */
export async function download(address: string, { maxBytes, timeoutMs, signal }: Limits): Promise<Buffer> {
  const { host } = new URL(address)
  try {
    const response = await follow(new URL(address), withTimeLimit(signal, timeoutMs))
    if (!response.ok || !response.body) throw failure(`${host} answered with status ${response.status}.`)
    const chunks: Uint8Array[] = []
    let length = 0
    for await (const chunk of response.body as unknown as AsyncIterable<Uint8Array>) {
      length += chunk.length
      if (length > maxBytes) throw failure(`The answer from ${host} is too large.`)
      chunks.push(chunk)
    }
    return Buffer.concat(chunks)
  } catch (error) {
    if (error instanceof HostError) throw error
    throw failure(whyUnreached(host, error))
  }
}

async function follow(url: URL, signal: AbortSignal, redirects = 0): Promise<Response> {
  const isLoopback = ['127.0.0.1', '[::1]', 'localhost'].includes(url.hostname)
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isLoopback))
    throw failure(`Quorvane downloads only over https, not from ${url.protocol}//${url.host}.`)
  const response = await fetch(url, { signal, redirect: 'manual' })
  const next = response.status >= 300 && response.status < 400 && response.headers.get('location')
  if (!next || redirects === MAX_REDIRECTS) return response
  await response.body?.cancel()
  return follow(new URL(next, url), signal, redirects + 1)
}

const failure = (message: string) => new HostError(502, 'download_failed', message)
