import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { programPath } from '../programPath.ts'

type FoundProcess = { name: string; startedAt: string; isOwn: boolean }

const run = promisify(execFile)

/** Returns the processes with these ids, except those that have exited. */
export async function findProcesses(pids: ReadonlySet<number>): Promise<Map<number, FoundProcess>> {
  if (pids.size === 0) return new Map()
  return process.platform === 'win32' ? askPowerShell(pids) : askPs(pids)
}

async function askPs(pids: ReadonlySet<number>): Promise<Map<number, FoundProcess>> {
  const args = ['-o', 'pid=,uid=,lstart=,comm=', '-p', [...pids].join(',')]
  // `ps` fails if none of the processes is running any more.
  const { stdout } = await run('ps', args, { env: { ...process.env, LC_ALL: 'C' } }).catch(() => ({
    stdout: '',
  }))
  const found = stdout.matchAll(/^\s*(\d+)\s+(\d+)\s+(\S+\s+\S+\s+\S+\s+\S+\s+\d{4})\s+(.*)$/gm)
  return new Map(
    [...found].map(([, pid, uid, startedAt = '', command = '']) => [
      Number(pid),
      { name: command.trim().replace(/^.*\//, ''), startedAt, isOwn: Number(uid) === process.getuid?.() },
    ]),
  )
}

async function askPowerShell(pids: ReadonlySet<number>): Promise<Map<number, FoundProcess>> {
  const script = `Get-Process -Id ${[...pids].join(',')} -ErrorAction SilentlyContinue | ForEach-Object {
    "$($_.Id) $(if ($_.StartTime) { $_.StartTime.ToFileTimeUtc() }) $($_.ProcessName)" }`
  const args = ['-NoProfile', '-NonInteractive', '-Command', script]
  const { stdout } = await run(programPath('powershell'), args, { windowsHide: true })
  // Windows shows the start time of a process only to accounts that may end it, so the time may be missing.
  const found = stdout.matchAll(/^(\d+) (\d*) (.*?)\r?$/gm)
  return new Map(
    [...found].map(([, pid, startedAt = '', name = '']) => [
      Number(pid),
      { name, startedAt, isOwn: startedAt !== '' },
    ]),
  )
}
