import { cp, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { vi } from 'vitest'
import { ensureBrowser } from '../../bin/browser.mjs'
import { buildPreload } from '../../bin/buildPreload.mjs'
import { startHost } from '../../host/startHost.ts'
import { endsWithTests } from '../../host/testing/leftovers.ts'
import type { ShellHost } from '../../renderer/contracts/shell/shellHost.ts'
import type { NATIVE_EVENTS } from '../link/nativeFunctions.ts'
import { startDesktop } from '../startDesktop.ts'
import type { Command } from '../system/systemCommands.ts'
import { connectToDesktop } from './connectToDesktop.ts'
import { HEADLESS_FLAGS } from './showHeadlessDesktop.ts'

/**
 * The page's access to the desktop shell. Only the page that replaces the client in these tests has this
 * variable.
 */
declare const shell: ShellHost

export type TestDesktop = Awaited<ReturnType<typeof startTestDesktop>>

/** A page that replaces the client. Its first script stores its access to the desktop shell as `shell`. */
const STAND_IN = `<!doctype html>
<script>
  window.shell = window.quorvaneHost
  if (window === top && !shell) localStorage.ranWithoutShell = true
</script>
<body style="height: 90vh">Stand-in</body>`

let preload: Promise<string> | undefined

/**
 * Starts a real host, desktop shell and browser. By default, an empty page replaces the client. The commands
 * that the shell would run on the system are only recorded.
 */
export async function startTestDesktop({
  clientDir,
  dataDir,
}: { clientDir?: string; dataDir?: string } = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'quorvane-desktop-'))
  dataDir ??= join(folder, 'data')
  if (!clientDir) {
    clientDir = join(folder, 'client')
    await cp(new URL('../../renderer/public', import.meta.url), clientDir, { recursive: true })
    await writeFile(join(clientDir, 'index.html'), STAND_IN)
  }
  const appVersion = '0.0.0-test'
  const host = await startHost({
    dataDir,
    clientDir,
    appVersion,
    port: 0,
    agentPath: '',
    log: () => undefined,
  })
  const started: Command[] = []
  const onWindowsLost = vi.fn()
  const desktop = await startDesktop({
    host,
    dataDir,
    appVersion,
    origin: host.address,
    engine: { program: await ensureBrowser(), extraFlags: HEADLESS_FLAGS },
    preload: await (preload ??= buildPreload()),
    runner: {
      start: async (command) => void started.push(command),
      ask: () => Promise.reject(new Error('Tests have no dialogs.')),
      hold: () => () => undefined,
    },
    relaunch: () => undefined,
    onWindowsClosed: () => undefined,
    onWindowsLost,
  })
  const stop = endsWithTests(async () => {
    await desktop.close()
    await host.close()
    await rm(folder, { recursive: true, force: true })
  })
  await desktop.show()
  return {
    ...(await connectToDesktop(dataDir)),
    host,
    desktop,
    folder,
    dataDir,
    started,
    onWindowsLost,
    stop,
  }
}

type EventName = (typeof NATIVE_EVENTS)[number]

/** Makes the page record these events, which `heard` then returns. */
export async function listen(page: Page, event: EventName): Promise<void> {
  await page.evaluate(async (name) => {
    const values: unknown[] = []
    Reflect.set(window, name, values)
    shell[name]((value?: unknown) => values.push(value))
    // Call any function of the desktop shell. When it answers, it has also received the new listener.
    await shell.getThreadWindowIds()
  }, event)
}

export function heard(page: Page, event: EventName): Promise<unknown[]> {
  return page.evaluate((name) => Reflect.get(window, name) as unknown[], event)
}
