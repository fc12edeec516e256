/*
 * The program that runs on the remote machine to find, start and stop its host. It is sent through the
 * connection's input, so that no shell parses it. The machine only needs Node.
 */

/** Marks our answer in the output, because login scripts may print other text. */
export const ANSWER_MARK = '@quorvane-answer '

/**
 * Runs the first Node that is new enough. Version managers often add Node only to interactive shells, so if
 * the usual folders contain none, this starts the user's own shell to find it.
 */
const FIND_NODE = [
  `run() { [ -x "$1" ] && "$1" -e "const [a, b] = process.versions.node.split(/[.]/); process.exit(a > 20 || (a == 20 && b >= 19) ? 0 : 1)" && PATH="$(dirname "$1"):$PATH" exec "$1" --input-type=module -; };`,
  `for node in "$(command -v node)" "$HOME"/.nvm/versions/node/*/bin/node "$HOME"/.volta/bin/node`,
  `"$HOME"/.local/share/fnm/node-versions/*/installation/bin/node "$HOME"/.asdf/shims/node`,
  `/usr/local/bin/node /opt/homebrew/bin/node /usr/bin/node; do run "$node"; done;`,
  `case "$SHELL" in *csh) how=-ic;; *) how=-lic;; esac;`,
  `run "$("$SHELL" $how "node -p process.execPath" </dev/null 2>/dev/null | tail -n 1)";`,
  `echo; echo "${ANSWER_MARK}{\\"kind\\":\\"no-node\\"}"`,
]

/**
 * The command that SSH runs on the remote machine. The user's login shell parses it first, so it must work in
 * every shell. It is a single line, because csh allows no line break in quotes.
 */
export const RUN_NODE = `sh -c '${FIND_NODE.join(' ')}'`

/**
 * One request is one run of the program, which uses the action as a key to pick the function of
 * the same name, so a new action needs a function there. A first installation takes several runs:
 * start or prepare answers missing with a folder, the caller puts the build's files there, install
 * runs npm ci in it and writes the finished mark, and only then does start launch the host. The
 * build becomes a folder name below .quorvane/host and is compared with the names found there, so
 * it has to be a single path segment.
 */
export type RemoteRequest = {
  /** `prepare` only checks whether the build is installed, and doesn't touch the running host. */
  action: 'start' | 'prepare' | 'install' | 'stop'
  /** The id of the build that this host would run on the remote machine. */
  build: string
  /**
   * Compared with the version of a running host from another build, but only for prepare and stop,
   * which refuse if that host is newer. Anything after the first hyphen is cut off, so
   * 1.10.0-beta.2 counts as 1.10.0. Digits compare as numbers: 1.9.0 comes before 1.10.0, although
   * plain text order would put it after. If no such host is found, its version is an empty string,
   * which sorts before any number, so nothing is refused. A start request skips this check and
   * reports the other version along with the link.
   */
  version: string
  /** The rights that the pairing link grants. All by default. */
  scopes?: readonly string[] | undefined
}

/**
 * Travels as one line of JSON behind ANSWER_MARK. The shell command itself prints no-node when no
 * candidate could run the program; the other kinds come from the program. It exits with code 0
 * even after a failure, so callers have to look at the kind and not at the exit code. What done
 * means depends on the action: the build is installed, or, after stop, no host answers or the
 * requested build already runs. otherVersion is also absent for a host that was started by hand,
 * because process.json doesn't lead to it.
 */
export type RemoteAnswer =
  | { kind: 'no-node' }
  /**
   * A host is running, and `link` pairs one client with it. `otherVersion` is the host's version if we
   * started it from another build than the requested one.
   */
  | { kind: 'running'; link: string; otherVersion?: string }
  /** The requested build isn't installed yet, and has to be sent into this folder. */
  | { kind: 'missing'; folder: string }
  | { kind: 'done' }
  | { kind: 'failed'; reason: string }

/**
 * Returns the full source text for the standard input of the command in RUN_NODE. That command
 * runs Node with --input-type=module, which the text relies on: it has import statements and
 * awaits at the top level. The input has to be closed after the text, since Node runs it only once
 * it has read everything. The request is part of the source, so nothing has to be passed as an
 * argument through the remote shell.
 */
export function remoteProgram(request: RemoteRequest): string {
  // JSON is also a valid JavaScript expression, so the first line becomes, for instance, const
  // request = {"action":"stop","build":"ours","version":"1.10.0"}. Line breaks and quotes inside
  // strings are escaped, so a value can't end the statement early. Scopes that are undefined
  // vanish here, and the program then asks for a plain link. The imports may follow this line,
  // because a module loads its imports before its first statement runs.
  return `const request = ${JSON.stringify(request)}\n${PROGRAM}`
}

/**
 * This is a template literal, so a backslash meant for the program is written twice, and only
 * ANSWER_MARK is filled in here. Simultaneous connections coordinate through process.json: start
 * writes it right after spawning, and for 30 seconds others that see a fresh file with a living
 * process wait for its link instead of launching a second host. Moving that write later would
 * widen the gap in which two could start. The starter itself asks up to 300 times, 100 ms apart,
 * and stops early if the child ends. The finished mark is written last by install, so a half-done
 * installation never counts as installed.
 */
const PROGRAM = `
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, openSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { homedir, userInfo } from 'node:os'
import { delimiter, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

const home = homedir()
const dataDir =
  process.platform === 'darwin'
    ? join(home, 'Library', 'Application Support', 'Quorvane')
    : join(process.env.XDG_DATA_HOME || join(home, '.local', 'share'), 'quorvane')
const root = join(home, '.quorvane', 'host')
const folder = join(root, request.build)
const finished = join(folder, 'finished')
const processFile = join(root, 'process.json')

// Asks the running host for a link, over a socket that only this account can open.
function askForLink() {
  return new Promise((resolve) => {
    let path
    try { path = readFileSync(join(dataDir, 'run', 'address'), 'utf8') } catch { return resolve(undefined) }
    const socket = connect(path)
    let text = ''
    socket.setTimeout(30_000, () => socket.destroy())
    socket.on('connect', () => socket.write(request.scopes ? 'link ' + request.scopes.join(' ') : 'link')).on('data', (data) => (text += data))
    socket.on('error', () => resolve(undefined)).on('close', () => {
      try { resolve(JSON.parse(text).pairingUrl) } catch { resolve(undefined) }
    })
  })
}

const isAlive = (pid) => {
  try { return process.kill(pid, 0) } catch { return false }
}

/** Whether another connection is just starting the host. Two hosts can't use the same data. */
function isStarting() {
  try {
    return Date.now() - statSync(processFile).mtimeMs < 30_000 && isAlive(JSON.parse(readFileSync(processFile, 'utf8')).pid)
  } catch { return false }
}

/** Removes the builds of earlier hosts. Each has its own packages, of some hundred megabytes. */
function removeOldBuilds() {
  const old = readdirSync(root).filter((name) => name !== request.build && existsSync(join(root, name, 'finished')))
  if (old.length > 0) spawn('rm', ['-rf', '--', ...old], { cwd: root, detached: true, stdio: 'ignore' }).unref()
}

/**
 * Returns the host that we started on this machine, if it still runs. After a reboot, another program may
 * have its process id.
 */
function findOwnHost() {
  try {
    const own = JSON.parse(readFileSync(processFile, 'utf8'))
    const command =
      process.platform === 'linux'
        ? readFileSync('/proc/' + own.pid + '/cmdline', 'utf8')
        : spawnSync('ps', ['-ww', '-o', 'args=', '-p', String(own.pid)], { encoding: 'utf8' }).stdout
    return command.includes(join(root, own.build)) ? own : undefined
  } catch { return undefined }
}

/** Returns the version of the host that we started earlier, if that is another build. */
function otherVersion() {
  const own = findOwnHost()
  if (!own || own.build === request.build) return undefined
  try { return JSON.parse(readFileSync(join(root, own.build, 'package.json'), 'utf8')).version } catch { return undefined }
}

/** Whether the running host is newer than the requested build, which couldn't read its data. */
function wouldGoBack() {
  const [running, ours] = [otherVersion() ?? '', request.version].map((version) => version.split('-')[0])
  return running.localeCompare(ours, 'en', { numeric: true }) > 0
}

/**
 * Returns the environment as in the user's terminal. Only the login files of their shell set the paths of
 * tools, keys and proxies, and a connection without a terminal doesn't load these files.
 */
async function readShellEnvironment() {
  const shell = process.env.SHELL || userInfo().shell || '/bin/sh'
  const question = '"$QUORVANE_NODE" -p "JSON.stringify({ quorvane: process.env })"'
  const child = spawn(shell, [shell.endsWith('csh') ? '-ic' : '-lic', question], {
    cwd: home,
    env: { ...process.env, QUORVANE_NODE: process.execPath },
    detached: true,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const limit = setTimeout(() => {
    try { process.kill(-child.pid, 'SIGKILL') } catch {}
  }, 10_000)
  let said = ''
  await new Promise((resolve) => {
    // Programs that the login files have started may keep the output open, so don't wait for its end.
    child.stdout.setEncoding('utf8').on('data', (data) => /{"quorvane":.*\\n/.test((said += data)) && resolve())
    child.on('error', resolve).on('exit', () => setTimeout(resolve, 100))
  })
  clearTimeout(limit)
  child.stdout.destroy()
  const [answer] = /{"quorvane":.*/.exec(said) ?? []
  if (!answer) return process.env
  const { QUORVANE_NODE, SHLVL, PWD, OLDPWD, _, ...env } = JSON.parse(answer).quorvane
  // Some agents are scripts that need Node. Add the folder of the Node that runs this program, because the
  // user's shell may not find any.
  const ownNode = process.env.PATH.split(delimiter)[0]
  const folders = (env.PATH ?? '').split(delimiter)
  return { ...env, PATH: (folders.includes(ownNode) ? folders : [ownNode, ...folders]).join(delimiter) }
}

function prepare() {
  if (existsSync(finished)) return { kind: 'done' }
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return { kind: 'missing', folder }
}

async function start() {
  let known = await askForLink()
  // Read the environment before checking whether another connection is starting the host. This takes a
  // moment, in which one may begin to do so.
  const env = !known && existsSync(finished) ? await readShellEnvironment() : undefined
  while (!known && isStarting()) {
    await wait(100)
    known = await askForLink()
  }
  if (known) return { kind: 'running', link: known, otherVersion: otherVersion() }
  const prepared = prepare()
  if (prepared.kind === 'missing') return prepared
  const log = openSync(join(root, 'log'), 'w', 0o600)
  // Start the host as a separate process that outlives this connection, because its agents continue without a
  // client.
  const program = [join(folder, 'quorvane.cjs'), '--no-open', '--port', '0', '--data', dataDir]
  const child = spawn(process.execPath, program, { cwd: home, env, detached: true, stdio: ['ignore', log, log] })
  let ended = false
  child.on('exit', () => (ended = true)).on('error', () => (ended = true))
  child.unref()
  writeFileSync(processFile, JSON.stringify({ pid: child.pid, build: request.build }), { mode: 0o600 })
  for (let tries = 0; tries < 300 && !ended; tries += 1) {
    const link = await askForLink()
    if (link) {
      removeOldBuilds()
      return { kind: 'running', link }
    }
    await wait(100)
  }
  const lines = readFileSync(join(root, 'log'), 'utf8').trim().split('\\n')
  // After a crash, the output ends with a stack trace and Node's version, so look for the error itself.
  const said = lines.find((line) => /^\\w*Error\\b/.test(line)) ?? lines.slice(-3).join(' ')
  return { kind: 'failed', reason: said || 'The host on that machine does not start.' }
}

async function install() {
  const env = await readShellEnvironment()
  // Packages are built for the Node that installs them. So the Node that will run the host has to come first
  // in the path.
  env.PATH = process.env.PATH + delimiter + env.PATH
  const npm = spawnSync('npm', ['ci', '--omit=dev', '--no-audit', '--no-fund'], { cwd: folder, env, encoding: 'utf8' })
  if (npm.status === 0) {
    writeFileSync(finished, '')
    return { kind: 'done' }
  }
  const said = npm.error?.message ?? npm.stderr.trim().split('\\n').slice(-3).join(' ')
  // Remove a failed installation. The next attempt doesn't use it, and it may be what fills the disk.
  if (!existsSync(finished)) rmSync(folder, { recursive: true, force: true })
  return { kind: 'failed', reason: 'The packages could not be installed on that machine: ' + said }
}

async function stop() {
  if (!(await askForLink())) return { kind: 'done' }
  const own = findOwnHost()
  // Another window or computer has updated the host on this machine in the meantime.
  if (own?.build === request.build) return { kind: 'done' }
  if (own) {
    try { process.kill(own.pid, 'SIGTERM') } catch {}
    // The host stops answering before it has released its data, which the next one needs. So wait for its
    // end.
    for (let tries = 0; tries < 200 && isAlive(own.pid); tries += 1) await wait(100)
    rmSync(processFile, { force: true })
  }
  return (await askForLink())
    ? { kind: 'failed', reason: 'A Quorvane that was started by hand runs there. Update it there.' }
    : { kind: 'done' }
}

async function answerRequest() {
  const { action } = request
  if ((action === 'prepare' || action === 'stop') && wouldGoBack()) {
    return { kind: 'failed', reason: 'A newer Quorvane runs there. Update this one first.' }
  }
  return { start, prepare, install, stop }[action]()
}

// Report all other errors, too. The disk may be full, for instance, or a folder may belong to another
// account.
const answer = await answerRequest().catch((error) => ({ kind: 'failed', reason: error.message }))
process.stdout.write('\\n${ANSWER_MARK}' + JSON.stringify(answer) + '\\n', () => process.exit(0))
`
