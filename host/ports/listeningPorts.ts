import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { findProcesses } from './findProcesses.ts'

/** A socket that accepts connections, and the process that opened it, if the host's account may see that. */
export type ListeningPort = {
  port: number
  address: string
  pid?: number
  processName?: string
  /** Distinguishes the process from a later one with the same id. */
  processStartedAt?: string
  /** Whether the process belongs to the account that runs the host. */
  isOwn: boolean
}

type Socket = Pick<ListeningPort, 'port' | 'address' | 'pid' | 'processName'>
type Source = { program: string; args: readonly string[]; parse(output: string): Socket[] }

const run = promisify(execFile)

export async function listListeningPorts(): Promise<ListeningPort[]> {
  const { program, args, parse } = SOURCES[process.platform] ?? LINUX
  const { stdout } = await run(program, args, { windowsHide: true, timeout: 10_000, maxBuffer: 16 * 2 ** 20 })
  const sockets = parse(stdout)
  const processes = await findProcesses(new Set(sockets.flatMap(({ pid }) => pid ?? [])))
  const byKey = new Map<string, ListeningPort>()
  for (const socket of sockets) {
    const owner = processes.get(socket.pid ?? 0)
    byKey.set(`${socket.address} ${socket.port} ${socket.pid}`, {
      ...socket,
      processName: socket.processName ?? owner?.name,
      processStartedAt: owner?.startedAt,
      isOwn: owner?.isOwn ?? false,
    })
  }
  return [...byKey.values()].sort((a, b) => a.port - b.port || a.address.localeCompare(b.address))
}

const LINUX: Source = { program: 'ss', args: ['-ltnpH'], parse: parseSs }

const SOURCES: Partial<Record<NodeJS.Platform, Source>> = {
  linux: LINUX,
  darwin: { program: 'lsof', args: ['-nP', '-iTCP', '-sTCP:LISTEN', '-Fpcn'], parse: parseLsof },
  win32: { program: 'netstat', args: ['-ano', '-p', 'TCP'], parse: parseNetstat },
}

/**
 * Parses the output of `ss`, with lines such as
 * `LISTEN 0 511 127.0.0.1:3000 0.0.0.0:* users:(("node",pid=7,fd=20),("node",pid=9,fd=20))`.
 */
export function parseSs(output: string): Socket[] {
  return output.split('\n').flatMap((line) => {
    const place = parsePlace(line.trim().split(/\s+/)[3])
    if (!place) return []
    const owners = [...line.matchAll(/\("((?:[^"\\]|\\.)*)",pid=(\d+)/g)]
    if (owners.length === 0) return place
    return owners.map(([, processName, pid]) => ({ ...place, processName, pid: Number(pid) }))
  })
}

/**
 * Parses the output of `lsof`. The first letter of each line says what it contains: a process, then its
 * command, then each of its sockets.
 */
export function parseLsof(output: string): Socket[] {
  let pid: number | undefined
  let processName: string | undefined
  return output.split('\n').flatMap((line) => {
    const value = line.slice(1)
    if (line.startsWith('p')) pid = Number(value)
    else if (line.startsWith('c')) processName = value
    const place = line.startsWith('n') ? parsePlace(value) : undefined
    return place ? { ...place, pid, processName } : []
  })
}

/**
 * Parses the output of `netstat` on Windows, with lines such as
 * `TCP  127.0.0.1:3000  0.0.0.0:0  LISTENING  1234`. Windows translates the state, so listening sockets are
 * recognized by their empty peer.
 */
export function parseNetstat(output: string): Socket[] {
  return output.split('\n').flatMap((line) => {
    const [, local, peer, , pid] = line.trim().split(/\s+/)
    const place = /^(0\.0\.0\.0|\[::\]):0$/.test(peer ?? '') ? parsePlace(local) : undefined
    return place ? { ...place, pid: Number(pid) } : []
  })
}

function parsePlace(text = ''): Pick<Socket, 'port' | 'address'> | undefined {
  const [, address, port] = /^(.+):(\d+)$/.exec(text) ?? []
  if (!address) return undefined
  // An address may also contain its network interface: `127.0.0.53%lo`.
  const bare = address.replace(/^\[|\]$/g, '').replace(/%.*$/, '')
  return { port: Number(port), address: bare === '*' ? '0.0.0.0' : bare }
}
