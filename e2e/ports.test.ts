/*
 * Checks the list of ports in use on the machine: forwarding one to a new page, stopping that, and
 * ending the process behind it. Each journey runs inside `withSite`, which starts a small web
 * server as a child process and passes on its port and process. The child is killed when the work
 * ends, even if it fails.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import type { App } from './harness/withApp.ts'

async function withSite(work: (port: string, site: ChildProcess) => Promise<void>): Promise<void> {
  // The page prints its own origin and its number of stored entries, so its text tells what the
  // browser gave it. It stands between single quotes in the code below and must not contain any.
  const page = '<title>Shop</title><script>document.write(origin, " ", localStorage.length)</script>'
  const code = `const server = require('http').createServer((_, response) =>
    response.setHeader('content-type', 'text/html').end('${page}'))
  server.listen(0, '127.0.0.1', () => console.log(server.address().port))`
  const site = spawn(process.execPath, ['-e', code], { stdio: ['ignore', 'pipe', 'ignore'] })
  try {
    // Port 0 lets the system pick a free port. The server prints the number once it listens, so
    // this first output also means that it is ready.
    const [line] = (await once(site.stdout, 'data')) as [Buffer]
    await work(String(line).trim(), site)
  } finally {
    site.kill()
  }
}

async function openPorts({ page, press, openThread, world }: App): Promise<void> {
  await openThread(world.threads.finished)
  await press(page.getByRole('button', { name: 'Files in bakery' }).first())
  await press(page.getByRole('button', { name: 'Ports', exact: true }))
}

journey("opens a forwarded port as a page whose origin differs from the client's", {}, (app) =>
  withSite(async (port) => {
    const { page, press } = app
    await openPorts(app)
    // The wait starts before the click, or the new page could open unnoticed.
    const opened = page.context().waitForEvent('page')
    await press(page.getByRole('button', { name: `Forward localhost:${port}` }))
    const site = await opened
    await site.getByText(/^http/).waitFor()
    const { origin } = new URL(site.url())
    expect(origin).not.toBe(new URL(page.url()).origin)
    // The 0 shows that the site sees none of the client's stored entries.
    expect(await site.locator('body').innerText()).toBe(`${origin} 0`)

    await press(page.getByRole('button', { name: `Actions for port ${port}` }))
    await press(page.getByRole('menuitem', { name: 'Stop forwarding' }))
    await page.getByRole('button', { name: `Forward localhost:${port}` }).waitFor()
    // The tab still has the old address, so a failing reload shows that the forwarding itself has
    // ended.
    await expect(site.reload()).rejects.toThrow()
  }),
)

journey('ends the process that uses a port', { on: ['desktop'] }, (app) =>
  withSite(async (port, site) => {
    const { page, press } = app
    await openPorts(app)
    await press(page.getByRole('button', { name: `Actions for port ${port}` }))
    await press(page.getByRole('menuitem', { name: 'Close process' }))
    // Registered before the confirmation, because `once` would miss an exit that has already
    // happened.
    const ended = once(site, 'exit')
    const question = page.getByRole('alertdialog')
    await question.getByText(/Machine: .+ \(this one\)$/).waitFor()
    await press(question.getByRole('button', { name: 'Close process' }))
    await ended
    await page.getByRole('button', { name: `Actions for port ${port}` }).waitFor({ state: 'detached' })
  }),
)
