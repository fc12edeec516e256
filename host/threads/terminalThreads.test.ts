import { chmodSync, cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { installStandInAgent } from '../../e2e/world/standInAgent.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import { testRepository } from '../git/testRepository.ts'
import { clearFolder } from '../testing/clearFolder.ts'
import { config, driveThread } from '../testing/driveThread.ts'
import { addProject } from '../testing/startConversation.ts'
import { startTestHost } from '../testing/startTestHost.ts'

const CLEARED = '79488a34-a32c-4afb-b1cc-e9dae17d804c'

/**
 * A stand-in for an agent's program. It first asks whether the terminal understands state reports, and then
 * whether it may work in this folder. After that, it reports the state that each line of input names.
 */
const PROGRAM = `#!/bin/sh
echo "$1 $2" >> "$(dirname "$0")/starts"
[ "$1" = --resume ] && cat "$(dirname "$0")/refusal" 2>/dev/null && sleep 0.5 && exit 1
stty -echo -icanon min 1
printf '\\033[?2004h\\033]7501;?\\007'
answer=$(head -c 9)
[ "$answer" = "$(printf '\\033]7501;?\\007')" ] || exit 1
stty icanon echo -echoctl
printf '\\033]7501;state=blocked\\007'
read -r reply
[ "$reply" = yes ] || exit 1
printf '\\033]7501;state=clear\\007'
sleep 0.1
printf '\\033]7501;state=idle\\007'
while read -r line; do
  echo "$line" >> "$(dirname "$0")/lines"
  line=\${line##*>} line=\${line%%<*}
  [ "$line" = quit ] && exit
  [ "$line" = die ] && kill -9 $$
  case "$line" in *[!a-z]*) continue ;; esac
  [ "$line" = clear ] && echo '{"session_id":"${CLEARED}"}' > "$QUORVANE_SESSION_FILE"
  printf '\\033]7501;state=%s\\007' "$line"
  [ "$line" = blocked ] || continue
  stty -icanon min 1
  [ "$(head -c 1)" = "$(printf '\\033')" ] || exit 1
  stty icanon
  printf '\\033]7501;state=idle\\007'
done
`

/** Starts a host that has Claude's program, but not its adapter, which a terminal doesn't need. */
async function startWithProgram() {
  const bin = mkdtempSync(join(tmpdir(), 'quorvane-terminal-'))
  writeFileSync(join(bin, 'claude'), PROGRAM)
  chmodSync(join(bin, 'claude'), 0o755)
  const host = await startTestHost({ agentPath: bin })
  return { bin, host }
}

it('shows the state of a terminal agent, leaves its questions to the user, and resumes its session', async () => {
  const { bin, host } = await startWithProgram()
  try {
    const start = { agentKind: 'claude', presentationMode: 'terminal' }
    const refused = await driveThread(host.client, 'A long\nmessage', start)
    await refused.until('needs_approval')
    await refused.post('terminal/write', { data: 'no\r' })
    await refused.until('error')
    const { threadId } = refused
    const shown = await host.client.call('readTerminalScrollback', { threadId })
    expect(shown).toContain('before it got your message.\r\n\r\nA long\r\nmessage')
    const left = await driveThread(host.client, 'A second message', start)
    await left.until('needs_approval')
    await left.post('terminal/write', { data: '\x03' })
    await left.until('error')
    const archived = await driveThread(host.client, 'A third message', start)
    await archived.until('needs_approval')
    await archived.post('command', { kind: 'archive' })
    await archived.until('error')
    const asked = await driveThread(host.client, 'Another message', start)
    await asked.until('needs_approval')
    await host.restart()
    for (const [{ history }, text] of [
      [refused, 'A long\nmessage'],
      [left, 'A second message'],
      [archived, 'A third message'],
      [asked, 'Another message'],
    ] as const)
      expect((await history()).thread.errorMessage).toContain(`You had written:\n\n${text}`)
    rmSync(join(bin, 'starts'))

    const thread = await driveThread(host.client, '>working<', start)
    await thread.until('needs_approval')
    await new Promise((done) => setTimeout(done, 1000)) // By now, the host must not have typed it.
    await thread.post('terminal/write', { data: 'yes\r' })
    await thread.until('working')
    // The program asks a question. The user sends another message instead of an answer, which rejects the
    // question.
    await thread.send('>blocked<')
    await thread.until('needs_approval')
    await thread.send('>done<')
    await thread.until('finished')

    const starts = () => readFileSync(join(bin, 'starts'), 'utf8').trim().split('\n')
    const id = starts()[0]!.split(' ')[1]
    async function end(how: 'quit' | 'die') {
      await thread.send('>working<')
      await thread.until('working')
      await thread.send(`>${how}<`)
      await thread.until(how === 'quit' ? 'inactive' : 'error')
    }
    async function startAgain(how?: 'quit' | 'die') {
      if (how) await end(how)
      await thread.restart({ prompt: '' })
      await thread.until('needs_approval')
      await thread.post('terminal/write', { data: 'yes\r' })
      await thread.until('finished')
    }
    await startAgain('die')
    await thread.send('>clear<')
    await startAgain('die')
    const refusal = join(bin, 'refusal')
    await end('quit')
    writeFileSync(refusal, 'It runs in the background.')
    await thread.restart({ prompt: 'Go on' })
    await thread.until('error')
    expect(await host.client.call('readTerminalScrollback', { threadId: thread.threadId })).toContain(
      'It runs in the background.',
    )
    writeFileSync(refusal, `No conversation found with session ID: ${id}`)
    await thread.restart({ prompt: 'Go on' })
    // Send a second message while the program is still starting. The program can't find its session, so the
    // host starts it once more, and must then send both messages again.
    await thread.send('>done<')
    await thread.until('needs_approval')
    await thread.post('terminal/write', { data: 'yes\r' })
    await thread.until('finished')
    await expect.poll(() => readFileSync(join(bin, 'lines'), 'utf8')).toMatch(/Go on[^>]*>done</)
    rmSync(refusal)
    await host.client.post('/api/settings', { agentSettings: { claude: { chromeIntegration: false } } })
    await startAgain('quit')
    expect(starts()).toEqual([
      `--session-id ${id}`,
      `--resume ${id}`,
      `--resume ${CLEARED}`,
      `--resume ${CLEARED}`,
      `--resume ${CLEARED}`,
      expect.stringMatching(/^--session-id/),
      expect.stringMatching(/^--no-chrome --resume/),
    ])
  } finally {
    await host.stop()
    clearFolder(bin)
  }
})

/**
 * A stand-in for a program that doesn't report its state, and asks before it shows its input field. It ignores
 * pastes meanwhile, and restarts after the answer.
 */
const ASKING_PROGRAM = `#!${process.execPath}
if (process.argv[2] === '--acp') return require('./chat')
const note = (text) => require('node:fs').appendFileSync(__dirname + '/heard', text + '\\n')
let [isAsking, field] = [true, '']
const draw = () => process.stdout.write(isAsking
  ? '\\x1b[2J\\x1b[HDo you trust this folder?\\r\\n> 1. Yes\\r\\n  2. No'
  : '\\x1b[2J\\x1b[H\\x1b[?2004h> ' + field + '\\r\\n? for help')
process.stdin.setRawMode(true).on('data', (data) => {
  const [, pasted] = /^\\x1b\\[200~(.*)\\x1b\\[201~$/s.exec(data) ?? []
  if (String(data) === '\\r' && isAsking) {
    note('trusted')
    process.stdout.write('\\x1b[2J\\x1b[H\\x1b[?2004lRestarting ...')
    return setTimeout(() => draw((isAsking = false)), 1500)
  }
  if (isAsking && String(data) === '\\x1b') process.exit()
  if (isAsking) return draw()
  if (String(data) === '\\r') note(field)
  field = pasted ?? ''
  draw()
})
process.stdout.write('\\x1b[?2004h')
draw()
`

it('lets the user decide whether to trust a folder, and pastes their messages only afterwards', async () => {
  const bin = mkdtempSync(join(tmpdir(), 'quorvane-terminal-'))
  installStandInAgent({ bin }, 'chat', { models: { one: 'One' } })
  writeFileSync(join(bin, 'gemini'), ASKING_PROGRAM, { mode: 0o755 })
  const host = await startTestHost({ agentPath: bin })
  try {
    const start = { agentKind: 'gemini', presentationMode: 'terminal' }
    const asks = (thread: Awaited<ReturnType<typeof driveThread>>) =>
      expect.poll(async () => (await thread.history()).thread.attention)
    const refused = await driveThread(host.client, 'Never mind', start)
    await asks(refused).toBe('needs_approval')
    await refused.post('terminal/write', { data: '\x1b' })
    await refused.until('error')
    expect((await refused.history()).thread.errorMessage).toContain('You had written:\n\nNever mind')

    const thread = await driveThread(host.client, 'this', start)
    await asks(thread).toBe('needs_approval')
    await thread.send('Yes')
    await thread.post('terminal/write', { data: '\r' })
    await expect.poll(() => readFileSync(join(bin, 'heard'), 'utf8')).toBe('trusted\nthis\nYes\n')
    await asks(thread).toBe('none')
  } finally {
    await host.stop()
    clearFolder(bin)
  }
})

it('resumes the last session that was open in OpenCode', async () => {
  const bin = mkdtempSync(join(tmpdir(), 'quorvane-terminal-'))
  installStandInAgent({ bin }, 'opencode-chat', { models: { one: 'One' } })
  const tell = (id: string, state: string) =>
    `echo '{"session_id":"${id}","state":"${state}"}' > "$QUORVANE_SESSION_FILE"`
  const program = `#!/bin/sh
[ "$1" = acp ] && exec "$(dirname "$0")/opencode-chat"
echo "$*" >> "$(dirname "$0")/starts"
grep -q openCodeNotes "$OPENCODE_TUI_CONFIG" || exit 1
stty -echoctl
printf '\\033[?2004hAsk anything'
read -r line
${tell('ses_1', 'working')}
read -r line
${tell('ses_2', 'done')}
read -r line
`
  writeFileSync(join(bin, 'opencode'), program)
  chmodSync(join(bin, 'opencode'), 0o755)
  const host = await startTestHost({ agentPath: bin })
  try {
    const start = { agentKind: 'opencode', presentationMode: 'terminal' }
    const thread = await driveThread(host.client, 'Hello', start)
    await thread.until('working')
    await thread.send('/new')
    await thread.until('finished')
    const session = async () => (await thread.history()).thread.sessionRef?.providerSessionId
    await expect.poll(session).toBe('ses_2')
    await host.restart()
    await thread.restart({ prompt: '' })
    const starts = () => readFileSync(join(bin, 'starts'), 'utf8')
    await expect.poll(starts).toBe('\n--session ses_2\n')
  } finally {
    await host.stop()
    clearFolder(bin)
  }
})

it('resumes a Codex session whose first turn was interrupted by a host restart', async () => {
  const bin = mkdtempSync(join(tmpdir(), 'quorvane-terminal-'))
  vi.stubEnv('CODEX_HOME', bin)
  installStandInAgent({ bin }, 'codex-acp', { models: { one: 'One' } })
  const program = `#!/bin/sh
echo "$1 $2" >> "$CODEX_HOME/starts"
stty -echoctl
printf '\\033[?2004hAsk anything'
read -r line
printf '\\033]7501;state=working\\007'
sleep 0.5
folder="$CODEX_HOME/sessions/$(date -u +%Y/%m/%d)"
id=$(printf '%012x' "$(($(date +%s) * 1000 + 1000))" | sed 's/^.\\{8\\}/&-/')-7000-8000-000000000000
mkdir -p "$folder"
echo "{\\"cwd\\":\\"$PWD\\",\\"originator\\":\\"codex-tui\\"}" > "$folder/rollout-$id.jsonl"
read -r line
`
  writeFileSync(join(bin, 'codex'), program, { mode: 0o755 })
  const host = await startTestHost({ agentPath: bin })
  try {
    const start = { agentKind: 'codex', presentationMode: 'terminal' }
    const thread = await driveThread(host.client, 'Hello', start)
    await thread.until('working')
    const session = async () => (await thread.history()).thread.sessionRef?.providerSessionId
    await expect.poll(session).toMatch(/-7000-/)
    const id = await session()
    await host.restart()
    await thread.restart({ prompt: '' })
    await expect.poll(() => readFileSync(join(bin, 'starts'), 'utf8')).toBe(` \nresume ${id}\n`)
  } finally {
    vi.unstubAllEnvs()
    await host.stop()
    clearFolder(bin)
  }
})

it('gives a terminal agent a file with the threads that a message mentions', async () => {
  const { bin, host } = await startWithProgram()
  try {
    const other = await driveThread(host.client, 'Use rye')
    await other.until('finished')
    const thread = await driveThread(host.client, '>working< as in @Bread', {
      agentKind: 'claude',
      presentationMode: 'terminal',
      segments: [{ kind: 'thread', threadId: other.threadId, title: 'Bread' }],
    })
    await thread.until('needs_approval')
    await thread.post('terminal/write', { data: 'yes\r' })
    await thread.until('working')
    const lines = () => readFileSync(join(bin, 'lines'), 'utf8')
    await expect.poll(lines).toMatch(/\S+mentioned\.txt/)
    const [path = ''] = lines().match(/\S+mentioned\.txt/) ?? []
    expect(readFileSync(path, 'utf8')).toContain('@Bread:\n\nUser: Use rye')
  } finally {
    await host.stop()
    clearFolder(bin)
  }
})

it.each([
  ['waited for the user to trust the folder', PROGRAM, 'needs_approval'],
  ['waited for the program to start', '#!/bin/sh\nsleep 60\n', 'idle'],
] as const)(
  'after the host was killed, shows the unsent messages that %s',
  async (_name, program, status) => {
    const { bin, host } = await startWithProgram()
    writeFileSync(join(bin, 'claude'), program)
    const left = mkdtempSync(join(tmpdir(), 'quorvane-killed-'))
    try {
      const thread = await driveThread(host.client, 'Bake', {
        agentKind: 'claude',
        presentationMode: 'terminal',
      })
      await expect.poll(async () => (await thread.history()).thread.status).toBe(status)
      await thread.send('And sell it')
      cpSync(host.dataDir, left, { recursive: true })
      await host.stop()
      const next = await startTestHost({ dataDir: left, agentPath: bin })
      try {
        const { errorMessage } = (
          await next.client.get<ThreadSnapshot>(`/api/threads/${thread.threadId}/history`)
        ).thread
        expect(errorMessage).toContain('You had written:\n\nBake\n\nAnd sell it')
      } finally {
        await next.stop()
      }
    } finally {
      await host.stop()
      clearFolder(bin)
      clearFolder(left)
    }
  },
)

it('sends a terminal agent the messages that were written while its worktree was created', async () => {
  const { bin, host } = await startWithProgram()
  try {
    const { client } = host
    const projectId = await addProject(client, testRepository({ a: '1' }).path)
    await client.post('/api/projects/command', {
      kind: 'update',
      projectId,
      patch: { scripts: { actions: [], setupScript: 'sleep 2' } },
    })
    const firstMessage = {
      prompt: '>working<',
      newWorktree: { createBranch: true, transferUncommitted: false },
    }
    const path = '/api/threads/t'
    await client.post(`${path}/command`, {
      kind: 'create',
      title: 'Bake',
      projectId,
      agentKind: 'claude',
      presentationMode: 'terminal',
      config,
      worktreeBranch: 'bake',
      firstMessage,
    })
    await client.post(`${path}/send`, { prompt: '>error<', config })
    const status = async () => (await client.get<ThreadSnapshot>(`${path}/history`)).thread.status
    await expect.poll(status).toBe('needs_approval')
    await client.post(`${path}/terminal/write`, { data: 'yes\r' })
    await expect.poll(status).toBe('error')
  } finally {
    await host.stop()
    clearFolder(bin)
  }
})
