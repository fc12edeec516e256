import { createServer, type AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'

const PORT_PAUSE_MS = 300

/** Returns a free port on this machine: the wanted one, if it becomes free soon. */
export async function freePort(wanted = 0, tries = 10): Promise<number> {
  const server = createServer()
  const port = await new Promise<number | undefined>((resolve) => {
    server.once('error', () => resolve(undefined))
    server.listen(wanted, '127.0.0.1', () => resolve((server.address() as AddressInfo).port))
  })
  if (port === undefined) {
    // The wanted port is usually that of an earlier tunnel to a remote host, which may not have released it
    // yet. Wait for that, because clients look for the remote host at this port.
    await wait(PORT_PAUSE_MS)
    return tries > 1 ? freePort(wanted, tries - 1) : freePort()
  }
  await new Promise((resolve) => server.close(resolve))
  return port
}
