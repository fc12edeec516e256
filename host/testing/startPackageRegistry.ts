import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { gzipSync } from 'node:zlib'
import { Header } from 'tar'
import { practiceAgent } from '../agents/practiceAgent.ts'

const { command, args } = practiceAgent()
/** The last line of a shell script that runs the practice agent. */
export const RUN_PRACTICE_AGENT = `exec ${[command, ...args].map((word) => `'${word}'`).join(' ')} "$@"`

export type PackageRegistry = Awaited<ReturnType<typeof startPackageRegistry>>

/** Starts a registry on loopback, with packages for the real npm and a list of agents for the host. */
export async function startPackageRegistry() {
  const files = new Map<string, string | Uint8Array>()
  const versions = new Map<string, object>()
  const server = createServer((request, response) => {
    const content = files.get(decodeURIComponent(request.url!.slice(1)))
    response.writeHead(content === undefined ? 404 : 200).end(content ?? '{}')
  })
  await new Promise<void>((resolve) => server.unref().listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  function serve(name: string, content: string | Uint8Array): string {
    files.set(name, content)
    return `${address}/${name}`
  }
  const list = (agents: readonly unknown[]) =>
    serve('index.json', JSON.stringify({ version: '1.0.0', agents }))

  return {
    address,
    indexUrl: list([]),
    serve,
    list,
    /** Publishes a package with one shell script, `main.sh`, as the latest version. */
    publish(name: string, version: string, script: string, more: object = {}): void {
      const manifest = { name, version, ...more }
      const archive = packTar({
        'package/package.json': JSON.stringify(manifest),
        'package/main.sh': `#!/bin/sh\n${script}\n`,
      })
      const tarball = serve(`${name.replace(/\W/g, '')}-${version}.tgz`, archive)
      versions.set(name, { ...versions.get(name), [version]: { ...manifest, dist: { tarball } } })
      serve(name, JSON.stringify({ name, 'dist-tags': { latest: version }, versions: versions.get(name) }))
    },
    close: () => new Promise((resolve) => server.close(resolve).closeAllConnections()),
  }
}

export function packTar(files: Record<string, string>): Buffer {
  const blocks = Object.entries(files).flatMap(([path, text]) => {
    const content = Buffer.from(text)
    const header = Buffer.alloc(512)
    new Header({ path, type: 'File', mode: 0o755, size: content.length, mtime: new Date(0) }).encode(header)
    return [header, content, Buffer.alloc(-content.length & 511)]
  })
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(1024)]))
}
