/*
 * Runs the start script as a child process, reads its output until a link appears, and hands back
 * that link with a way to stop it.
 */
import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'

export type Quorvane = { pairingLink: string; stop: () => Promise<void> }

const checkout = fileURLToPath(new URL('../bin/start.cjs', import.meta.url))

/** Starts the product as a user does, on a free port. */
export async function startQuorvane(dataDir: string, start = checkout): Promise<Quorvane> {
  const child = spawn(process.execPath, [start, '--no-open', '--port', '0', '--data', dataDir], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // Registered before any output is read, so `stop` also returns if the program has already
  // exited.
  const exited = new Promise<void>((resolve) => child.once('exit', () => resolve()))
  for await (const line of createInterface({ input: child.stdout })) {
    const pairingLink = /http:\S+#\S+/.exec(line)?.[0]
    if (!pairingLink) continue
    // Leaving the loop closes the reader and pauses the stream. Without this, a full pipe could
    // block the program.
    child.stdout.resume()
    return {
      pairingLink,
      async stop() {
        child.kill()
        await exited
      },
    }
  }
  throw new Error('Quorvane ended before it listened.')
}
