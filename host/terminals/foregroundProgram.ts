import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { promisify } from 'node:util'
import { findProcesses } from '../ports/findProcesses.ts'

const run = promisify(execFile)

/**
 * What runs in a shell, as opposed to the shell that waits for a command. Nothing but '' is known of some programs, and of a
 * shell that cannot be looked into. Windows tells nobody.
 */
export async function foregroundProgram(shellPid: number): Promise<string | null> {
  if (process.platform === 'win32') return null
  const group = await foregroundGroup(shellPid).catch(() => undefined)
  if (group === undefined) return ''
  if (!(group > 0) || group === shellPid) return null
  // The first program of a pipe may have ended.
  return (await findProcesses(new Set([group]))).get(group)?.name ?? ''
}

async function foregroundGroup(pid: number): Promise<number> {
  if (process.platform !== 'linux')
    return Number((await run('ps', ['-o', 'tpgid=', '-p', String(pid)])).stdout)
  // Small systems have no "ps", or one that doesn't know this. The program's name comes before, in brackets.
  const stat = await readFile(`/proc/${pid}/stat`, 'utf8')
  return Number(stat.slice(stat.lastIndexOf(')')).split(' ')[6])
}
