import { execFile } from 'node:child_process'
import * as z from 'zod'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'
import type { TailscaleStatus } from '../../renderer/contracts/records/hosts/remoteAccess.ts'
import { findExecutable } from '../agents/findExecutable.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'

/** Runs the user's own `tailscale` program, which manages the daemon and the account. */
export type Tailscale = {
  status(): Promise<TailscaleStatus>
  start(): Promise<{ ok: boolean; message?: string }>
  /** Serves the host over HTTPS in the user's Tailscale network. Throws Tailscale's own error message. */
  serve(): Promise<void>
  stopServing(): Promise<void>
}

const MAX_RUN_MS = 20_000
/** Most Macs only have Tailscale's app. Its executable takes the same commands as the `tailscale` program. */
const MAC_APP = '/Applications/Tailscale.app/Contents/MacOS/Tailscale'

const StatusSchema = z.object({
  BackendState: z.string(),
  Self: z.object({ DNSName: z.string().optional() }).nullish(),
})
const ServeSchema = z.object({ Web: z.record(z.string(), z.unknown()).nullish() })

/** `port` returns the host's port on loopback. */
export function createTailscale(searchPath: string, port: () => number): Tailscale {
  /** Resolves even if the program fails. Returns undefined if it isn't installed. */
  function run(...args: string[]): Promise<{ ok: boolean; output: string; errors: string } | undefined> {
    const program = findExecutable('tailscale', searchPath) ?? findExecutable(MAC_APP, '')
    if (!program) return Promise.resolve(undefined)
    const options = { env: userEnvironment(), timeout: MAX_RUN_MS, windowsHide: true }
    return new Promise((resolve) => {
      const child = execFile(program, args, options, (error, output, errors) =>
        resolve({ ok: !error, output, errors: errors.trim() || (error?.message ?? '') }),
      )
      child.stdin?.on('error', () => undefined).end()
    })
  }

  async function mustRun(...args: string[]): Promise<void> {
    const result = await run(...args)
    if (!result) throw new Error("Tailscale isn't installed.")
    if (!result.ok) throw new Error(result.errors)
  }

  return {
    async status() {
      const [state, serving] = await Promise.all([run('status', '--json'), run('serve', 'status', '--json')])
      if (!state) return { daemon: 'not-installed', serveActive: false }
      const { data } = StatusSchema.safeParse(parseJson(state.output))
      if (!data || data.BackendState === 'Stopped' || data.BackendState === 'NoState') {
        return { daemon: 'not-running', serveActive: false, ...(!data && { message: state.errors }) }
      }
      if (data.BackendState !== 'Running') return { daemon: 'needs-login', serveActive: false }
      const { data: served } = ServeSchema.safeParse(parseJson(serving?.output ?? ''))
      const name = data.Self?.DNSName?.replace(/\.$/, '')
      // The user may serve other programs with Tailscale, too, so look for this host's address.
      const serveActive = JSON.stringify(served?.Web ?? '').includes(`//127.0.0.1:${port()}"`)
      return { daemon: 'running', serveActive, ...(serveActive && name && { httpsUrl: `https://${name}` }) }
    },
    async start() {
      const result = await run('up')
      if (!result) return { ok: false, message: "Tailscale isn't installed." }
      return result.ok ? { ok: true } : { ok: false, message: result.errors }
    },
    serve: () => mustRun('serve', '--bg', '--https=443', `http://127.0.0.1:${port()}`),
    stopServing: () => mustRun('serve', '--https=443', 'off'),
  }
}
