import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { PAIRING_LINK_KEYS } from '../../renderer/contracts/wire/names.ts'
import { endsWithTests } from './leftovers.ts'

export type HostProcess = {
  address: string
  pid: number
  /** Can be used to pair one client. */
  credential: string
  /** Kills the host, so that it can't clean up. */
  kill(): Promise<void>
}

/** Starts the host as a separate process, for tests of what happens when it ends. */
export async function startHostProcess(
  dataDir: string,
  // The host can't find this machine's agents without PATH and home, only the practice agent.
  env: NodeJS.ProcessEnv = { ...process.env, PATH: '', HOME: dataDir },
): Promise<HostProcess> {
  const main = fileURLToPath(new URL('../main.ts', import.meta.url))
  const child = spawn(
    process.execPath,
    ['--import', 'tsx', main, '--no-open', '--port', '0', '--data', dataDir],
    { stdio: ['ignore', 'pipe', 'inherit'], env },
  )
  const exited = new Promise<void>((resolve) => child.once('exit', () => resolve()))
  const kill = endsWithTests(async () => {
    child.kill('SIGKILL')
    await exited
  })
  for await (const line of createInterface({ input: child.stdout })) {
    const link = /http:\S+#\S+/.exec(line)?.[0]
    if (!link) continue
    const { origin, hash } = new URL(link)
    child.stdout.resume()
    return {
      address: origin,
      pid: child.pid!,
      credential: new URLSearchParams(hash.slice(1)).get(PAIRING_LINK_KEYS.token) ?? '',
      kill,
    }
  }
  throw new Error('The host ended before it listened.')
}
