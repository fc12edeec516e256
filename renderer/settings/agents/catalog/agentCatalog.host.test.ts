/*
 * Checks which install commands and options the catalog offers, and how the Linux command behaves
 * when a shell runs it. The shell runs see only stub installers, so the result doesn't depend on
 * what is installed on the test machine. The other tests compare commands and option ids without
 * running anything.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import type { RemoteServer } from '../../../remote/servers/types.ts'
import { AgentStatusSchema } from '../../../contracts/records/agents/agentStatus.ts'
import { catalogInstallOptions, findCatalogEntry } from './agentCatalog.ts'

/**
 * Selects the Linux command, which the tests then run in this machine's own shell.
 */
const LINUX: ProjectLocation = { kind: 'wsl', distro: 'Debian', linuxPath: '/', uncPath: '\\\\wsl$' }
const commandFor = (kind: string, location: ProjectLocation) =>
  findCatalogEntry(kind)!.installCommand({ id: 'p', name: 'p', createdAt: '', location })

/**
 * Runs an agent's install command in a real shell whose PATH contains only the given tools and a few basic
 * ones.
 */
function run(kind: string, tools: Record<string, string>) {
  // Serves as both PATH and TMPDIR, so temporary files that the command leaves behind end up here
  // and can be listed.
  const bin = mkdtempSync(join(tmpdir(), 'quorvane-tools-'))
  onTestFinished(() => rmSync(bin, { recursive: true }))
  for (const tool of ['mktemp', 'rm', 'sh'])
    symlinkSync(spawnSync('which', [tool], { encoding: 'utf8' }).stdout.trim(), join(bin, tool))
  for (const [name, script] of Object.entries(tools))
    writeFileSync(join(bin, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  const { status, stdout, stderr } = spawnSync('/bin/sh', ['-c', commandFor(kind, LINUX)!], {
    env: { PATH: bin, TMPDIR: bin },
    encoding: 'utf8',
  })
  // By default, `mktemp` starts its file names with "tmp", which none of the tools' names do.
  return {
    status,
    said: stdout + stderr,
    leftOver: readdirSync(bin).filter((name) => name.startsWith('tmp')),
  }
}

// The `curl` stubs write a script to their fourth argument, the file for the download. In the
// interrupted case that file holds "echo half" but `curl` exits with 18, so the empty output
// proves that the partial script never ran. In the complete case, the status 0 rather than 9 shows
// that `npm` didn't decide the result.
it.each([
  [
    'no installer',
    {},
    1,
    'No supported installer found. Install curl or Node.js/npm first, then refresh detected agents.\n',
  ],
  ['an interrupted download', { curl: 'echo "echo half" > "$4"; exit 18' }, 18, ''],
  ['a complete download', { curl: 'echo "echo installed" > "$4"', npm: 'exit 9' }, 0, 'installed\n'],
  ['only npm', { npm: 'echo "$@"' }, 0, 'install -g @openai/codex\n'],
])('an install with %s ends with the status $2', (_case, tools, status, said) => {
  expect(run('codex', tools)).toEqual({ status, said, leftOver: [] })
})

it("uses the install command for the machine's system, not for this window's", () => {
  // The location holds only a server's id, so its platform has to come from this store. An id that
  // isn't in the store must not lead to the macOS command.
  remoteServers.setState({ servers: [{ desktopId: 'mac', platform: 'darwin' } as RemoteServer] })
  expect(commandFor('copilot', { kind: 'posix', path: '/', remoteServerId: 'mac' })).toContain(
    'brew install --cask copilot-cli',
  )
  expect(commandFor('copilot', { kind: 'posix', path: '/', remoteServerId: 'unknown' })).not.toContain('brew')
  expect(commandFor('copilot', { kind: 'windows', path: 'C:\\' })).toMatch(
    /^if \(Get-Command winget .* elseif .* else \{ throw 'No supported installer found. Install WinGet or Node/,
  )
  // An agent may have no command for a system, which gives undefined.
  expect(commandFor('devin', LINUX)).toBeUndefined()
})

// An installed agent rules out "both" and "acp", and an unused `structuredRuntime` rules out
// "both" and "sdk". With both conditions, no option is left.
it.each([
  ['both Cursor runtimes or one of them', 'has neither', false, [], ['both', 'acp', 'sdk']],
  ["only Cursor's SDK", 'has the agent', true, [], ['sdk']],
  ['only the Cursor agent', 'never uses the SDK', false, ['structuredRuntime'], ['acp']],
  ['nothing for Cursor', 'has the agent and never uses the SDK', true, ['structuredRuntime'], []],
])('offers to install %s on a host that %s', (_offer, _host, installed, unusedSettings, offered) => {
  const status = AgentStatusSchema.parse({
    kind: 'cursor',
    label: 'Cursor',
    authState: 'unknown',
    capabilities: {},
    installed,
    unusedSettings,
  })
  const project = { id: 'p', name: 'p', createdAt: '', location: LINUX }
  const options = catalogInstallOptions(findCatalogEntry('cursor')!, status, project)
  expect(options.map(({ id }) => id)).toEqual(offered)
})
