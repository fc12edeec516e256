import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { describe, expect, it, onTestFinished } from 'vitest'
import {
  buildMcpAppAllowlist,
  buildMcpAppCsp,
  sanitizeMcpAppCsp,
} from '../../renderer/contracts/wire/sandboxPage.ts'
import { fetchImage } from './fetchImage.ts'
import { isPublicAddress } from './publicAddresses.ts'
import { resolveLinkMetadata } from './resolveLinkMetadata.ts'

const { signal } = new AbortController()

async function startSite() {
  const asked: string[] = []
  const server = createServer(({ url = '' }, response) => {
    asked.push(url)
    const to = new URL(url, 'http://site').searchParams.get('to')
    response.writeHead(to ? 302 : 200, to ? { location: to } : { 'content-type': 'text/html' })
    response.end(
      '<title>Tea &amp;\n cake</title><meta name="description" content="Daily"><svg><title>Icon</title></svg>',
    )
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => void server.close())
  return { asked, port: (server.address() as AddressInfo).port }
}

it('reads the title of a page behind a redirect', async () => {
  const { port } = await startSite()
  const metadata = await resolveLinkMetadata(`http://127.0.0.1:${port}/?to=/page`, signal, () => true)
  expect(metadata).toEqual({ title: 'Tea & cake', description: 'Daily' })
})

it.each(['127.0.0.1', 'localhost', '2130706433', '[::ffff:127.0.0.1]'])(
  'sends no request to the private address %s',
  async (host) => {
    const { port, asked } = await startSite()
    expect((await resolveLinkMetadata(`http://${host}:${port}/`, signal)).title).toBeNull()
    expect(asked).toEqual([])
  },
)

it('checks the target of a redirect before following it', async () => {
  const { port, asked } = await startSite()
  await resolveLinkMetadata(`http://127.0.0.1:${port}/?to=/secret`, signal, () => asked.length === 0)
  expect(asked).toHaveLength(1)
})

describe('loading an image from another site', () => {
  async function startImages() {
    const asked: string[] = []
    const server = createServer(({ url = '' }, response) => {
      asked.push(url)
      const { pathname, searchParams } = new URL(url, 'http://site')
      const to = searchParams.get('to')
      const type = pathname === '/page' ? 'text/html' : 'image/png; charset=binary'
      response.writeHead(to ? 302 : 200, { 'content-type': type, ...(to && { location: to }) })
      response.end(pathname === '/huge' ? Buffer.alloc(21 * 1024 * 1024) : 'dots')
    }).listen(0, '127.0.0.1')
    await once(server, 'listening')
    onTestFinished(() => void server.close())
    return {
      asked,
      at: (path: string) => `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`,
    }
  }

  it('needs permission for each server in the local network, even after a redirect', async () => {
    const [site, router] = [await startImages(), await startImages()]
    await expect(fetchImage({ url: site.at('/a') }, signal)).rejects.toMatchObject({ code: 'own_network' })
    expect(site.asked).toEqual([])
    expect(await fetchImage({ url: site.at('/a'), isOwnNetwork: true }, signal)).toEqual({
      dataUrl: `data:image/png;base64,${Buffer.from('dots').toString('base64')}`,
    })
    const url = site.at(`/?to=${encodeURIComponent(router.at('/reboot'))}`)
    await expect(fetchImage({ url, isOwnNetwork: true }, signal)).rejects.toMatchObject({
      code: 'own_network',
    })
    expect(router.asked).toEqual([])
  })

  it.each([
    ['/page', 'unsupported_media_type'],
    ['/huge', 'image_too_large'],
  ])('refuses %s with the error %s', async (path, code) => {
    const site = await startImages()
    await expect(fetchImage({ url: site.at(path), isOwnNetwork: true }, signal)).rejects.toMatchObject({
      code,
    })
  })
})

it('recognises which IP addresses are public', () => {
  const wrapped = ['64:ff9b::101:101', '64:ff9b::7f00:1', '64:ff9b::a00:1']
  const named = ['10.0.0.1', '169.254.169.254', 'fd00::1', '0.0.0.0', '1.1.1.1', ...wrapped]
  expect(named.filter(isPublicAddress)).toEqual(['1.1.1.1', '64:ff9b::101:101'])
})

it('allows only valid origins in the content security policy of MCP apps', () => {
  const declared = [
    'https://*.a.dev',
    'wss://a.dev',
    'https://a.dev/x',
    'https://u@a.dev',
    'https://a.dev; sandbox',
    'https://a,b',
    '*',
  ]
  const domains = sanitizeMcpAppCsp({ connectDomains: declared, resourceDomains: declared })
  expect(domains).toEqual({
    connectDomains: ['https://*.a.dev', 'wss://a.dev'],
    resourceDomains: ['https://*.a.dev'],
  })
  expect(buildMcpAppAllowlist(domains)).toBe(
    '("https://*.a.dev/*" "wss://a.dev/*" "https://*.a.dev/*");redirects=allow',
  )
})

it('lets visuals load libraries from a CDN, but only from addresses without a query', () => {
  const domains = sanitizeMcpAppCsp({ usesLibraries: true })
  expect(buildMcpAppCsp(domains)).toContain("script-src 'unsafe-inline' https://cdn.jsdelivr.net/npm/ ")
  // A pattern that ends with a question mark only matches addresses without a query.
  expect(buildMcpAppAllowlist(domains)).toContain(String.raw`"https://cdn.jsdelivr.net/npm/*\\?"`)
})
