import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'

const host = join(import.meta.dirname, '..')

const STARTS =
  /^import (?!type\b)[^;]*?from '(node:child_process|cross-spawn|@lydell\/node-pty|(\.\.?\/)+spawnProgram\.ts)'|\bStdioClientTransport\b/m
const ONLY_IN_TESTS = /\.test\.ts$|(^|\/)(testing|real)\/|testRepository/

/** Start programs in a project's folder. Each says what keeps the folder's own programs from running. */
const IN_PROJECTS = {
  'agents/agentProcess.ts': 'takes a Place',
  'git/runProjectScript.ts': 'takes a Place',
  'git/git.ts': 'runs hooks only in a trusted folder, and asks about programs from the settings',
  'languageServers/connectServer.ts': 'gets its programs from findServers, which holds those of the project',
  'mcp/apps/serverConnections.ts': 'uses the home folder until the project is trusted',
  'mcp/runProbe.ts': 'uses the home folder until the project is trusted',
  'terminals/agentCommands.ts': 'runs what an agent asks for, which started in a Place',
  'terminals/terminal.ts': 'runs what the user types, or an agent in a Place',
}

const NEVER_IN_PROJECTS = [
  'access/tailscale.ts',
  'agents/install/npm.ts',
  'agents/lostCommands.ts',
  'agents/own/runAgentCommand.ts',
  'agents/practice/mcpTools.ts',
  'browser/import/readKeys.ts',
  'chromium/launchEngine.ts',
  'chromium/plainUserAgent.ts',
  'devices/adb.ts',
  'environments/hostKeys.ts',
  'environments/remoteProgram.ts',
  'environments/ssh.ts',
  'forge/gh.ts',
  'hostProcess.ts',
  'openInBrowser.ts',
  'ports/findProcesses.ts',
  'ports/listeningPorts.ts',
  'processGroup.ts',
  'spawnProgram.ts',
  'survivingShell.ts',
  'terminals/runningProgram.ts',
]

it("every module that starts programs is in this test's list of checked modules", () => {
  const found = readdirSync(host, { recursive: true, encoding: 'utf8' })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => file.endsWith('.ts') && !ONLY_IN_TESTS.test(file))
    .filter((file) => STARTS.test(readFileSync(join(host, file), 'utf8')))
  // Add a new file to one of the lists above. If it can start a program in a project's folder, let it take a
  // `Place` from `trustedPlace`.
  expect(found.toSorted()).toEqual([...Object.keys(IN_PROJECTS), ...NEVER_IN_PROJECTS].toSorted())
})
