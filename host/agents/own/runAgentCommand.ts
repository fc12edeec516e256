import { homedir } from 'node:os'
import { stripVTControlCharacters } from 'node:util'
import { HostError } from '../../http/hostError.ts'
import { endGroup, endWithHost, OWN_GROUP } from '../../processGroup.ts'
import { spawnProgram } from '../../spawnProgram.ts'
import { userEnvironment } from '../../terminals/userEnvironment.ts'
import type { AgentDefinition } from '../agentTable.ts'
import { withTimeLimit } from '../../withTimeLimit.ts'

const LIMIT_MS = 5 * 60_000
const KEPT_OUTPUT_LENGTH = 4000

/**
 * Runs one of an agent's own commands, such as a sign-out. If it fails, throws
 * with the reason that it has printed.
 */
export async function runAgentCommand(
  { label, command, env }: AgentDefinition,
  args: readonly string[],
  gone: AbortSignal,
  /** Secrets, which are passed on stdin because other users of the machine can see a command's arguments. */
  input?: string,
): Promise<void> {
  const signal = withTimeLimit(gone, LIMIT_MS)
  signal.throwIfAborted()
  const child = spawnProgram(command, args, {
    cwd: homedir(),
    env: { ...userEnvironment(), ...env, NO_COLOR: '1' },
    stdio: ['pipe', 'pipe', 'pipe'],
    ...OWN_GROUP,
  })
  endWithHost(child)
  child.stdin.on('error', () => undefined).end(input)
  let printed = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream
      .setEncoding('utf8')
      .on('data', (text: string) => (printed = (printed + text).slice(-KEPT_OUTPUT_LENGTH)))
  }
  const end = () => endGroup(child)
  signal.addEventListener('abort', end)
  try {
    const code = await new Promise((resolve, reject) => child.once('close', resolve).once('error', reject))
    if (code !== 0) throw new HostError(502, 'agent_refused', reasonOf(printed) ?? `${label} refused.`)
  } finally {
    signal.removeEventListener('abort', end)
  }
}

/** Returns the last line of text, without the frames and spinners around it. */
function reasonOf(printed: string): string | undefined {
  return stripVTControlCharacters(printed)
    .split(/[\r\n]+/)
    .map((line) => line.replace(/^[^\p{L}\p{N}"'(]+/u, '').trim())
    .findLast((line) => line !== '' && line !== 'Done')
}
