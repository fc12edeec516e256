import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { it } from 'vitest'
import { installStandInAgent } from '../../e2e/world/standInAgent.ts'
import { driveThread } from '../testing/driveThread.ts'
import { startTestHost } from '../testing/startTestHost.ts'

/** As agents do, it asks whether anybody listens, and whether it may work here. Then it tells what it does with each line. */
const PROGRAM = `#!/bin/sh
stty -echo -icanon min 1
printf '\\033[?2004h\\033]7501;?\\007'
answer=$(head -c 9)
[ "$answer" = "$(printf '\\033]7501;?\\007')" ] || exit 1
stty icanon
printf '\\033]7501;state=blocked\\007'
read -r reply
[ "$reply" = yes ] || exit 1
printf '\\033]7501;state=clear\\007'
sleep 0.1
printf '\\033]7501;state=idle\\007'
while read -r line; do line=\${line##*>}; printf '\\033]7501;state=%s\\007' "\${line%%<*}"; done
`

it("shows what an agent's own interface is doing, and leaves the answers to its questions to the user", async () => {
  const bin = mkdtempSync(join(tmpdir(), 'quorvane-terminal-'))
  installStandInAgent({ bin }, 'claude-agent-acp', { models: { one: 'One' } })
  writeFileSync(join(bin, 'claude'), PROGRAM)
  chmodSync(join(bin, 'claude'), 0o755)
  const host = await startTestHost({ agentPath: bin })
  try {
    const start = { agentKind: 'claude', presentationMode: 'terminal' }
    const thread = await driveThread(host.client, '>working<', start)
    await thread.until('needs_approval')
    await new Promise((done) => setTimeout(done, 1000)) // Long after it would have been typed.
    await thread.post('terminal/write', { data: 'yes\r' })
    await thread.until('working')
    await thread.send('>done<')
    await thread.until('finished')
  } finally {
    await host.stop()
    rmSync(bin, { recursive: true })
  }
})
