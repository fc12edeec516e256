import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { it } from 'vitest'
import { installStandInAgent } from '../../e2e/world/standInAgent.ts'
import { driveThread } from '../testing/driveThread.ts'
import { startTestHost } from '../testing/startTestHost.ts'

/** Asks whether anybody listens, as agents do, and then tells what it does with each line. */
const PROGRAM = `#!/bin/sh
stty -echo -icanon min 1
printf '\\033[?2004h\\033]7501;?\\007'
answer=$(head -c 9)
[ "$answer" = "$(printf '\\033]7501;?\\007')" ] || exit 1
stty icanon
while read -r line; do line=\${line##*>}; printf '\\033]7501;state=%s\\007' "\${line%%<*}"; done
`

it("shows what an agent's own interface says that it is doing", async () => {
  const bin = mkdtempSync(join(tmpdir(), 'quorvane-terminal-'))
  installStandInAgent({ bin }, 'claude-agent-acp', { models: { one: 'One' } })
  writeFileSync(join(bin, 'claude'), PROGRAM)
  chmodSync(join(bin, 'claude'), 0o755)
  const host = await startTestHost({ agentPath: bin })
  try {
    const thread = await driveThread(host.client, '', { agentKind: 'claude', presentationMode: 'terminal' })
    await thread.until('idle')
    for (const [state, status] of [
      ['working', 'working'],
      ['blocked', 'needs_approval'],
      ['done', 'finished'],
    ] as const) {
      await thread.send(`>${state}<`)
      await thread.until(status)
    }
  } finally {
    await host.stop()
    rmSync(bin, { recursive: true })
  }
})
