import { once } from 'node:events'
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { delimiter, join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { hasSshServer, withSshMachine } from '../../e2e/world/sshMachine.ts'
import { probeHostKey, trustHostKey } from './hostKeys.ts'
import { openTunnel } from './tunnel.ts'

it.skipIf(!hasSshServer)(
  "a tunnel works alongside the user's own port forwards, and closes if sleep broke its connection",
  () =>
    withSshMachine(async ({ target, port, identityFile, home }) => {
      let isReached = true
      let failures = 0
      const server = createServer((_request, response) => {
        if (isReached) return response.end('{}')
        failures++
        return response.destroy()
      })
      await once(server.listen(0, '127.0.0.1'), 'listening')
      const taken = (server.address() as AddressInfo).port
      const free = createServer()
      await once(free.listen(0, '127.0.0.1'), 'listening')
      const wished = (free.address() as AddressInfo).port
      await new Promise((resolve) => free.close(resolve))

      // `ssh` always looks in the user's real home for settings, so a wrapper passes it another file.
      const bin = join(home, 'own-bin')
      mkdirSync(bin)
      const forwards = [taken, wished].map((local) => `LocalForward 127.0.0.1:${local} 127.0.0.1:1`)
      writeFileSync(join(bin, 'config'), ['ControlPersist yes', ...forwards].join('\n'))
      const { PATH } = process.env
      writeFileSync(join(bin, 'ssh'), `#!/bin/sh\nPATH='${PATH}'\nexec ssh -F '${bin}/config' "$@"\n`)
      chmodSync(join(bin, 'ssh'), 0o755)
      vi.stubEnv('PATH', `${bin}${delimiter}${PATH}`)

      const to = { target, port, identityFile, knownHosts: join(home, 'trusted', 'known_hosts') }
      await trustHostKey(to, (await probeHostKey(to)).fingerprint)
      vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
      const tunnel = await openTunnel(to, taken)
      expect(await (await fetch(`http://127.0.0.1:${tunnel.localPort}`)).text()).toBe('{}')
      await tunnel.check()
      expect(tunnel.isOpen).toBe(true)
      await expect(fetch(`http://127.0.0.1:${wished}`)).rejects.toMatchObject({
        cause: { code: 'ECONNREFUSED' },
      })
      // Simulate a machine that has slept: its connection is dead, but `ssh` hasn't noticed that yet.
      isReached = false
      vi.setSystemTime(Date.now() + 3_600_000)
      vi.advanceTimersByTime(5000)
      await tunnel.ended
      expect(failures).toBe(2)
      isReached = true
      vi.useRealTimers()
      await expect(fetch(`http://127.0.0.1:${tunnel.localPort}`)).rejects.toThrow()

      // Clients know the machine by this port, so a new connection waits until the port is free.
      const holder = createServer()
      await once(holder.listen(tunnel.localPort, '127.0.0.1'), 'listening')
      setTimeout(() => holder.close(), 500)
      const next = await openTunnel(to, taken, tunnel.localPort)
      expect(next.localPort).toBe(tunnel.localPort)
      const late = openTunnel(to, taken, wished)
      await new Promise((resolve) => setTimeout(resolve, 30))
      const thief = createServer()
      await once(thief.listen(wished, '127.0.0.1'), 'listening')
      const other = await late
      expect(other.localPort).not.toBe(wished)
      other.close()
      thief.close()
      server.close().closeAllConnections()
      await next.check()
      expect(next.isOpen).toBe(false)
      vi.unstubAllEnvs()
    }),
)
