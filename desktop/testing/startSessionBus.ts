import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { findProgram } from '../../bin/programs.mjs'

/** The program that runs a session bus. Undefined on machines without a Linux desktop. */
export const sessionBusDaemon = findProgram('dbus-daemon')

/** Starts a session bus for this test. The tested code connects to it instead of the user's. */
export async function startSessionBus(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-bus-'))
  const address = `--address=unix:path=${join(folder, 'bus')}`
  const bus = spawn(sessionBusDaemon!, ['--session', '--nofork', '--print-address', address])
  onTestFinished(() => {
    bus.kill()
    rmSync(folder, { recursive: true })
  })
  const [printed] = await once(bus.stdout, 'data')
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', String(printed).trim())
  onTestFinished(() => void vi.unstubAllEnvs())
}
