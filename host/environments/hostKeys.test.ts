/*
 * Runs real `ssh` commands against a test machine whose host key changes while it is offline. Each
 * call to `trust` probes the machine first, so it accepts whichever key is presented at that
 * moment.
 */
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { hasSshServer, withSshMachine } from '../../e2e/world/sshMachine.ts'
import { probeHostKey, trustHostKey } from './hostKeys.ts'
import { runSsh } from './ssh.ts'

it.skipIf(!hasSshServer)("stops trusting a machine's old key once the user trusts its new one", () =>
  withSshMachine(async (machine) => {
    const { target, port, identityFile, home } = machine
    const to = { target, port, identityFile, knownHosts: join(home, 'trusted', 'known_hosts') }
    const trust = async () => trustHostKey(to, (await probeHostKey(to)).fingerprint)
    await trust()
    await machine.disconnect()
    await machine.listen({ newKey: true })
    await expect(runSsh(to, 'echo hello')).rejects.toThrow('a different host key')
    const wayOut = `remove line 1 of ${to.knownHosts}, then reconnect.`
    await expect(runSsh({ ...to, acceptsNewKey: true }, 'echo hello')).rejects.toThrow(wayOut)
    await trust()
    expect(await runSsh(to, 'echo hello')).toBe('hello\n')
    // Refusing the first key again shows that trusting replaced the old entry instead of adding to
    // it.
    await machine.disconnect()
    await machine.listen()
    await expect(runSsh(to, 'echo hello')).rejects.toThrow('a different host key')
  }),
)
