import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { watchTerminalScreen } from './harness/openTerminal.ts'
import type { Place } from './world/place.ts'
import { installStandInAgent } from './world/standInAgent.ts'

function installClaude(place: Place) {
  installStandInAgent(place, 'claude-agent-acp', { models: { one: 'One' } })
  const ownInterface = `printf '\\033[?2004h'; stty -echo; while read -r line; do echo "heard $line"; done`
  writeFileSync(join(place.bin, 'claude'), `#!/bin/sh\n${ownInterface}\n`, { mode: 0o755 })
}

journey(
  "runs a thread in its agent's own interface",
  { on: ['desktop', 'browser'], prepare: installClaude },
  async (app) => {
    const { screen, run } = await watchTerminalScreen(app)
    await app.world.client.post('/api/threads/own/command', {
      kind: 'start',
      projectId: (await app.world.addProject(app.world.projects.bakery.path)).id,
      agentKind: 'claude',
      presentationMode: 'terminal',
      config: { model: 'default' },
      title: 'Own interface',
      prompt: 'first',
    })
    await app.openThread({ title: 'Own interface' })
    await expect.poll(screen).toContain('heard first')
    await run('second')
    await expect.poll(screen).toContain('heard second')
    await app.send('third')
    await expect.poll(screen).toContain('heard third')
  },
)

journey(
  'runs a project action as written, twice, and says that it failed',
  { on: ['desktop', 'browser'] },
  async (app) => {
    const { page, world } = app
    const { screen } = await watchTerminalScreen(app)
    const { id: projectId } = await world.addProject(world.projects.bakery.path)
    const command = 'echo x >> runs # counts\nif true; then\n  echo "run $(wc -l < runs)"\nfi\nexit 3'
    const patch = { scripts: { actions: [{ id: 'bake', name: 'Bake a loaf', command }] } }
    await world.client.post('/api/projects/command', { kind: 'update', projectId, patch })
    await app.openDraft('bakery')
    for (const run of ['run 1', 'run 2']) {
      await page.keyboard.press('Control+K')
      await page.getByRole('dialog', { name: 'Search' }).getByRole('combobox').fill('Bake a loaf')
      await app.press(page.getByRole('option', { name: /Bake a loaf/ }).first())
      await expect.poll(screen).toContain(run)
      await page.getByText('Bake a loaf failed with exit code 3.').first().waitFor()
      await page.getByRole('button', { name: 'Bake a loaf, not running' }).waitFor()
      await app.enterComposer()
    }
  },
)

/** It refuses sessions until its `login` was given the right word. */
function installSignedOutAgent(place: Place) {
  const program = `#!${process.execPath}
const lines = require('node:readline').createInterface({ input: process.stdin })
const authMethods = [{ id: 'login', name: 'Log in', type: 'terminal', args: ['login'] }]
if (process.argv.includes('login')) {
  console.log('The word?')
  lines.on('line', (word) => process.exit(word === 'please' ? 0 : 4))
} else lines.on('line', (line) => {
  const { id, method } = JSON.parse(line)
  const answer = method === 'initialize' ? { result: { protocolVersion: 1, authMethods } } : { error: { code: -32000, message: 'Sign in' } }
  console.log(JSON.stringify({ jsonrpc: '2.0', id, ...answer }))
})`
  writeFileSync(join(place.bin, 'goose'), program, { mode: 0o755 })
}

journey(
  'closes the sign-in terminal only on success',
  { on: ['desktop'], prepare: installSignedOutAgent },
  async (app) => {
    const { page, world } = app
    const { screen, run } = await watchTerminalScreen(app)
    const { id: projectId } = await world.addProject(world.projects.bakery.path)
    const thread = {
      projectId,
      agentKind: 'acp-generic:goose',
      config: { model: 'default' },
      title: 'Signed out',
    }
    await world.client.post('/api/threads/out/command', { kind: 'start', prompt: 'Hello', ...thread })
    await app.openThread(thread)
    async function signIn(word: string) {
      await app.press(page.getByRole('button', { name: 'Sign in', exact: true }).first())
      await expect.poll(screen).toContain('The word?')
      await run(word)
    }
    await signIn('now')
    await page.getByRole('dialog', { name: 'Goose sign-in failed' }).getByText('exit code 4').waitFor()
    await app.press(page.getByRole('button', { name: 'Close the sign-in' }))
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await signIn('please')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  },
)
