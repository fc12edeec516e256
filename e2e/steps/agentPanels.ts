import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { practiceAgent } from '../../host/agents/practiceAgent.ts'
import type { AppWindow } from '../harness/appWindow.ts'
import type { Place } from '../world/place.ts'
import { openAgentPage } from './agentSettings.ts'

const writeProgram = ({ bin }: Place, name: string, script: string) =>
  writeFileSync(join(bin, name), `#!/bin/bash\n${script}\n`, { mode: 0o755 })

/** Installs the practice agent, which comes with the host, under the commands of other agents. */
export function installAs(place: Place, ...commands: string[]): void {
  const { command, args } = practiceAgent()
  for (const name of commands)
    writeProgram(place, name, `exec ${[command, ...args].map((word) => `'${word}'`).join(' ')}`)
}

/**
 * Installs a `curl` that connects to a fake Ollama instead: the real one has a
 * fixed port, which tests can't share.
 */
export function redirectOllama(place: Place, address: string): void {
  const curl = execFileSync('sh', ['-c', 'command -v curl'], { encoding: 'utf8' }).trim()
  writeProgram(place, 'curl', `exec ${curl} --connect-to 127.0.0.1:11434:${new URL(address).host} "$@"`)
}

export async function openAddProfile(app: AppWindow, agent: string, name: string) {
  await openAgentPage(app, agent)
  await app.press(app.page.getByRole('button', { name: 'Add profile' }))
  const dialog = app.page.getByRole('dialog', { name: /^Add a profile/ })
  await dialog.getByRole('textbox', { name: 'Name' }).fill(name)
  return dialog
}
