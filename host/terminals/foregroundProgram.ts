import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { findProcesses } from '../ports/findProcesses.ts'

const run = promisify(execFile)

/** What runs in a shell, as opposed to the shell that waits for a command. Windows tells nobody. */
export async function foregroundProgram(shellPid: number): Promise<string | null> {
  if (process.platform === 'win32') return null
  const { stdout } = await run('ps', ['-o', 'tpgid=', '-p', String(shellPid)]).catch(() => ({ stdout: '' }))
  const group = Number(stdout)
  if (!(group > 0) || group === shellPid) return null
  // The first program of a pipe may have ended.
  return (await findProcesses(new Set([group]))).get(group)?.name ?? ''
}
