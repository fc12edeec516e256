/*
 * Runs whole-app journeys around terminals: an agent's own command-line interface, project
 * actions, worktree scripts, adapter downloads and terminal sign-in. The `prepare` functions write
 * small shell or Node programs into the world's `bin` directory, and the host starts these instead
 * of real agents and npm. A terminal journey first calls `watchTerminalScreen`, then opens the
 * terminal, enters lines with `run` and polls `screen` for the program's answer. Thread state is
 * read separately through the world's client, under the fixed thread id `own` that
 * `startOwnInterface` uses.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { watchTerminalScreen } from './harness/openTerminal.ts'
import type { App } from './harness/withApp.ts'
import { pressUntil } from './steps/hoverUntil.ts'
import { picker } from './steps/picker.ts'
import { threadRow } from './steps/sidebar.ts'
import type { Place } from './world/place.ts'
import { installStandInAgent } from './world/standInAgent.ts'

/**
 * Provides two executables, the adapter `claude-agent-acp` and the command `claude`, so that a
 * thread can run with either. A journey that needs just the command deletes the adapter
 * afterwards.
 */
function installClaude(place: Place) {
  installStandInAgent(place, 'claude-agent-acp', { models: { one: 'One' } })
  // The banner "Ask anything" is printed once per start, so the number of banners on a screen
  // tells how often the program was started. `fail` ends it with code 1. `wide` prints a zero
  // padded to the terminal's width: if `stty size` says "24 80", the format becomes `%080d` and
  // gives 80 zeros. The escape sequence turns on bracketed paste, as interactive programs do.
  const ownInterface = `stty -echoctl; printf '\\033[?2004hAsk anything\\n'; while read -r line; do [ "$line" = fail ] && echo "No credit left" && exit 1; [ "$line" = wide ] && printf "%0$(stty size | cut -d' ' -f2)d\\n" 0; echo "heard $line"; done`
  writeFileSync(join(place.bin, 'claude'), `#!/bin/sh\n${ownInterface}\n`, { mode: 0o755 })
}

/**
 * The thread id `own` is part of the path, and later status checks rely on it. With an empty
 * prompt, the program gets no first line, so its screen shows nothing but the banner. The start
 * command is awaited before the thread is opened by its title.
 */
async function startOwnInterface(app: App, prompt: string) {
  await app.world.client.post('/api/threads/own/command', {
    kind: 'start',
    projectId: (await app.world.addProject(app.world.projects.bakery.path)).id,
    agentKind: 'claude',
    presentationMode: 'terminal',
    config: { model: 'default' },
    title: 'Own interface',
    prompt,
  })
  await app.openThread({ title: 'Own interface' })
}

journey(
  "runs a thread in its agent's own terminal interface",
  { on: ['desktop', 'browser'], prepare: installClaude },
  async (app) => {
    const { screen, run } = await watchTerminalScreen(app)
    await startOwnInterface(app, 'first')
    // The program prefixes what it has read with "heard". The terminal's echo alone would show
    // just "first", so this proves that the prompt reached the program's input.
    await expect.poll(screen).toContain('heard first')
    await run('second')
    await expect.poll(screen).toContain('heard second')
    // The composer is collapsed until it gets the focus.
    expect(await app.page.getByRole('button', { name: 'Send', exact: true }).isVisible()).toBe(false)
    await app.send('third')
    await expect.poll(screen).toContain('heard third')

    // A phone that only watches must show lines as they were wrapped for the main window.
    const phone = await app.openAnother('phone')
    const onPhone = await watchTerminalScreen(phone)
    await phone.openThread({ title: 'Own interface' })
    await expect.poll(onPhone.screen).toContain('heard third')
    // Repeat the command, because a phone that was just opened may determine the terminal's size for a
    // moment.
    const wideOnPhone = async () => {
      await run('wide')
      return onPhone.screen()
    }
    // Each attempt sends `wide` again, so the long interval limits how many lines pile up. The
    // pattern needs one whole line of at least 80 zeros: if the phone had imposed a width of 45
    // columns, the line would have 45 zeros and not match.
    await expect.poll(wideOnPhone, { interval: 2000 }).toMatch(/^0{80,}$/m)

    // When the agent fails, its last output must stay readable.
    await run('fail')
    // The exit code 1 must first have turned the thread into a failed one. Reading the screen
    // earlier would say nothing about what remains after the failure.
    await app.world.waitForThread({ id: 'own', title: 'Own interface' }, ({ status }) => status === 'error')
    await expect.poll(screen).toContain('No credit left')
    // Text in a faded pane still counts as screen content, so the check for the text can't detect
    // a hidden terminal. The computed opacity of the surrounding element can, and it is polled
    // because it changes gradually.
    const opacity = () =>
      app.page
        .locator('[data-terminal-id$=own]')
        .evaluate((pane) => getComputedStyle(pane.closest('.transition-opacity')!).opacity)
    await expect.poll(opacity).toBe('1')
    // Pressing a button above the composer must not expand the composer.
    const dismiss = app.page.getByRole('button', { name: 'Dismiss the error' })
    await app.press(dismiss)
    await dismiss.waitFor({ state: 'detached' })
  },
)

journey(
  "keeps the draft's agent for its CLI, which needs no adapter, and offers none if the agent has no CLI",
  {
    on: ['browser', 'phone'],
    prepare(place) {
      installClaude(place)
      // Must follow `installClaude`, which creates this file: `rmSync` without `force` throws if
      // the path doesn't exist. The command `claude` stays in place.
      rmSync(join(place.bin, 'claude-agent-acp'))
      installStandInAgent(place, 'opencode', { models: { open: 'Open' }, says: 'Rye bread' })
    },
  },
  async (app) => {
    const { page, press } = app
    const { screen } = await watchTerminalScreen(app)
    const cli = page.getByRole('tab', { name: 'CLI' })
    // The picker closes with each choice, so it is opened anew every time. A string name also
    // matches longer option names, hence `first()`.
    async function pickModel(name: string) {
      await press(picker(page, 'Model'))
      await press(page.getByRole('option', { name }).first())
    }
    await app.openDraft('bakery')
    await pickModel('Quick practice')
    // Polled, because the tab follows the chosen model's agent with a delay. Going back to
    // "Default" must make the tab usable again, otherwise the press on it below would time out.
    await expect.poll(() => cli.isDisabled()).toBe(true)
    await pickModel('Default')
    await press(cli)
    // Waiting for `detached` also succeeds if the notice isn't there to begin with, so this line
    // holds the journey up just as long as the notice is visible.
    await page.getByText('Claude needs its adapter').waitFor({ state: 'detached' })
    await app.send('Bake rye')
    await expect.poll(screen).toContain('heard Bake rye')
  },
)

journey(
  "after a host restart, starts an agent's own terminal interface only once, even for several windows",
  { on: ['browser'], prepare: installClaude, expectedErrors: [/ERR_|WebSocket/] },
  async (app) => {
    const { screen, run } = await watchTerminalScreen(app)
    // The empty prompt matters here: the exact patterns below allow no text besides the banner and
    // the lines entered later.
    await startOwnInterface(app, '')
    const phone = await app.openAnother('phone')
    const onPhone = await watchTerminalScreen(phone)
    await phone.openThread({ title: 'Own interface' })
    await run('before')
    await expect.poll(onPhone.screen).toContain('heard before')
    // The agent's interface must return after a restart of the host, with and without a reload: a page that
    // stays open still considers the agent to be running.
    for (const isLoadedAnew of [false, true]) {
      // Only the main window is reloaded, and only in the second pass. The phone stays open
      // through both restarts and has to reconnect by itself each time.
      await app.restartHost()
      if (isLoadedAnew) await app.reload()
      // The anchors demand a single banner and nothing else. If both windows had started the
      // program in the same terminal, "Ask anything" would appear twice and the pattern would
      // fail. They also rule out output from before the restart.
      await expect.poll(screen).toMatch(/^Ask anything\s*$/)
      await run('again')
      // The phone must show the same single session: the banner, the echo of the typed line and
      // the answer, each once. A second program reading the same line would add another answer.
      await expect.poll(onPhone.screen).toMatch(/^Ask anything\nagain\nheard again\s*$/)
    }
  },
)

journey(
  "restarts an agent's own terminal interface if the host closed it while the client was offline",
  { on: ['browser'], prepare: installClaude, expectedErrors: [/ERR_|WebSocket/] },
  async (app) => {
    const { page, world } = app
    const connections: { close(): Promise<void> }[] = []
    // Collects both ends of each connection, the page's socket and the one to the server, so that
    // they can be closed later. Playwright routes just the sockets opened after this call, which
    // is why the page is reloaded next.
    await page.routeWebSocket(/./, (socket) => void connections.push(socket, socket.connectToServer()))
    await app.reload()
    const { screen, run } = await watchTerminalScreen(app)
    await startOwnInterface(app, '')
    await run('before')
    await expect.poll(screen).toContain('heard before')
    // Going offline comes before closing the sockets, because the page could otherwise reconnect
    // at once and learn that the thread was closed.
    await page.context().setOffline(true)
    await Promise.all(connections.map((one) => one.close()))
    await world.client.post('/api/threads/own/close', {})
    // The network must stay off until the host has really ended the program. If the page came back
    // earlier, it would find the old program still running and have nothing to restart.
    await world.waitForThread({ id: 'own', title: 'Own interface' }, ({ status }) => status === 'inactive')
    await page.context().setOffline(false)
    // "heard before" must be gone: a screen with just the banner shows that a new program was
    // started rather than the old output displayed again.
    await expect.poll(screen).toMatch(/^Ask anything\s*$/)
    await run('after')
    await expect.poll(screen).toContain('heard after')
  },
)

journey(
  "doesn't restart the agent of a finished thread that is opened in a separate window",
  { on: ['desktop'], prepare: installClaude },
  async (app) => {
    const { page, world } = app
    const { screen, run } = await watchTerminalScreen(app)
    await startOwnInterface(app, '')
    await run('before')
    await expect.poll(screen).toContain('heard before')
    // Sends the end of input. The program's `read` then fails, its loop ends and the script exits
    // with 0, so the thread becomes inactive and not failed as it would after `fail`.
    await page.keyboard.press('Control+d')
    const isAsleep = () =>
      world.waitForThread({ id: 'own', title: 'Own interface' }, ({ status }) => status === 'inactive')
    await isAsleep()
    await world.client.post('/api/threads/own/command', { kind: 'set-done', done: true })
    await page.getByRole('button', { name: 'Mark as not done' }).first().waitFor()
    const window = await app.nextWindow(() =>
      page.getByRole('button', { name: 'Open in its own window' }).click(),
    )
    await window.page.locator('[data-terminal-id]').waitFor()
    // A restart would take a moment to show in the status. Without this pause, the check below
    // could pass before the new window had any chance to start the agent.
    await wait(1500)
    await isAsleep()
  },
)

journey(
  "runs a project action's command unchanged, also a second time, and reports its exit code",
  { on: ['desktop', 'browser'] },
  async (app) => {
    const { page, world } = app
    const { screen } = await watchTerminalScreen(app)
    const { id: projectId } = await world.addProject(world.projects.bakery.path)
    // Several details break if the command is altered. Joined into one line, everything after `#`
    // would be a comment, and the `if` needs its line breaks. Each run adds a line to `runs`, so
    // the count printed is 1 and then 2, and `exit 3` supplies the code that must be reported.
    const command = 'echo x >> runs # counts\nif true; then\n  echo "run $(wc -l < runs)"\nfi\nexit 3'
    const patch = { scripts: { actions: [{ id: 'bake', name: 'Bake a loaf', command }] } }
    await world.client.post('/api/projects/command', { kind: 'update', projectId, patch })
    await app.openDraft('bakery')
    // The second output can't come from the first run, since the number is taken from the file
    // that each run extends.
    for (const run of ['run 1', 'run 2']) {
      await page.keyboard.press('Control+K')
      await page.getByRole('dialog', { name: 'Search' }).getByRole('combobox').fill('Bake a loaf')
      await app.press(page.getByRole('option', { name: /Bake a loaf/ }).first())
      await expect.poll(screen).toContain(run)
      await page.getByText('Bake a loaf failed with exit code 3.').first().waitFor()
      // The action must have ended before the next round starts it again. The notice of the first
      // failure may still be visible in the second round, so the notice alone doesn't prove that.
      await page.getByRole('button', { name: 'Bake a loaf, not running' }).waitFor()
      await app.enterComposer()
    }
    await app.reload()
    await expect.poll(screen).toContain('run 2')
  },
)

journey(
  'runs the setup script in a new worktree, and the cleanup script before deleting it',
  { on: ['browser', 'desktop'] },
  async (app) => {
    const { page, press, world } = app
    const { id: projectId } = await world.addProject(world.projects.bakery.path)
    const scripts = {
      actions: [],
      setupScript:
        'true # first\nif test -f .git; then\n  echo "in a work$(echo tree)"\nfi\nfalse\necho never$?',
      cleanupScript: '# tidy up\npwd > ~/cleaned\nfalse\necho never > ~/cleaned',
    }
    await world.client.post('/api/projects/command', { kind: 'update', projectId, patch: { scripts } })
    await app.openDraft('bakery')
    await press(picker(page, 'Where the thread works'))
    // The lookahead skips options that begin with "New worktree with".
    await press(page.getByRole('option', { name: /^New worktree(?! with)/ }))
    await app.send('Hello')
    // The thread's history must contain the run of the setup script, so that every client shows it.
    const setup = async () => {
      const { threads } = await world.client.get<{ threads: { id: string; title: string }[] }>(
        '/api/snapshot',
      )
      const id = threads.find(({ title }) => title === 'Hello')?.id
      const history = id && (await world.client.get<{ runtimeItems: object[] }>(`/api/threads/${id}/history`))
      // Gives `undefined` as long as the thread or its setup item doesn't exist yet. The poll
      // below then fails that attempt and tries again.
      return JSON.stringify(
        history && history.runtimeItems.find((item) => JSON.stringify(item).includes('"Setup"')),
      )
    }
    await expect.poll(setup).toContain('"status":"error"')
    expect(await setup()).toContain('in a worktree')
    expect(await setup()).not.toMatch(/never\d/)

    await app.openContextMenu(threadRow(app, world.threads.inWorktree))
    await press(page.getByRole('menuitem', { name: 'Delete', exact: true }))
    const question = page.getByRole('dialog')
    // Wait for the list of files that would be lost. Confirming earlier only asks again.
    await question.getByText('docs/gift-cards.md').waitFor()
    await press(question.getByRole('button', { name: 'Delete' }))
    await page.getByText('The cleanup script of bakery failed.').waitFor()
    // The failed cleanup script is reported but doesn't keep the worktree: its directory must
    // disappear all the same.
    await expect.poll(() => existsSync(world.worktree.path)).toBe(false)
    // The recorded path proves that the script ran inside the worktree, and so before the
    // deletion. `trim` removes the line break that `pwd` adds.
    expect(readFileSync(join(world.home, 'cleaned'), 'utf8').trim()).toBe(world.worktree.path)
  },
)

/**
 * Installs Claude without its adapter, and an `npm` with two versions of that adapter. The first download of
 * each version waits for a file `go`, and then fails.
 */
function installFlakyNpm(place: Place) {
  writeFileSync(join(place.bin, 'claude'), '#!/bin/sh\n', { mode: 0o755 })
  for (const version of ['1.0.0', '1.1.0']) {
    // Each version gets a directory laid out like `node_modules`, with the adapter in `.bin`. The
    // script below can thus install a version by copying its directory.
    const bin = join(place.home, version, '.bin')
    mkdirSync(bin, { recursive: true })
    installStandInAgent({ bin }, 'claude-agent-acp', { models: { one: 'One' }, version })
  }
  // Keeps its state as files in the home directory. `view` prints the version on offer and ends
  // there: 1.0.0 until `1.0.0.got` exists, then 1.1.0. Other calls create `asked`, wait for `go`,
  // and fail once per version, which `.tried` records. The next attempt copies the version into
  // the directory given as third argument and creates `.got`, so four downloads run as failure,
  // 1.0.0, failure, 1.1.0.
  const npm = `#!/bin/sh
cd '${place.home}'
if [ -e 1.0.0.got ]; then version=1.1.0; else version=1.0.0; fi
[ "$1" = view ] && exec echo $version
touch asked
until [ -e go ]; do sleep 0.1; done
[ -e $version.tried ] || { touch $version.tried; echo "No network for $version" >&2; exit 1; }
cp -R $version "$3/node_modules" && touch $version.got`
  writeFileSync(join(place.bin, 'npm'), npm, { mode: 0o755 })
}

journey(
  "installs and updates an agent's adapter, and reports failed downloads",
  { on: ['browser', 'desktop'], prepare: installFlakyNpm, expectedErrors: [/502/] },
  async (app) => {
    const { page, press, world } = app
    await app.openDraft('bakery')
    await press(picker(page, 'Model'))
    await press(page.getByRole('option', { name: /Claude/ }).first())
    const install = page.getByRole('button', { name: 'Install adapter' })
    await press(install)
    // The file shows that npm is really running and waiting. Reloading before that could miss the
    // state of an installation in progress, which the page must show again after the reload.
    await expect.poll(() => existsSync(join(world.home, 'asked'))).toBe(true)
    await app.reload()
    await page.getByText('The adapter for Claude is being installed.').waitFor()
    // Releases the waiting download. The file stays, so the later downloads don't wait.
    writeFileSync(join(world.home, 'go'), '')
    await page.getByText('No network for 1.0.0').waitFor()
    await press(install)
    await page.getByText('Claude adapter v1.0.0 → v1.1.0').waitFor()

    const update = page.getByRole('button', { name: 'Update', exact: true })
    await press(update)
    await page.getByText('No network for 1.1.0').waitFor()
    await press(update)
    await page.getByText('Claude adapter was updated to v1.1.0.').waitFor()
    await page.getByText('Update available').waitFor({ state: 'detached' })
  },
)

/** Installs an agent that refuses sessions until the user has entered the right word in its `login`. */
function installSignedOutAgent(place: Place) {
  // Has two modes. With the argument `login`, it asks for a word: "please" creates the key file
  // and exits with 0, anything else exits with 4. Without it, it answers JSON-RPC lines:
  // `initialize` announces the terminal sign-in, and other methods fail with code -32000 until the
  // key file exists. The file is looked up per request, so a running agent notices the sign-in
  // without a restart.
  const program = `#!${process.execPath}
const lines = require('node:readline').createInterface({ input: process.stdin })
const fs = require('node:fs')
const key = ${JSON.stringify(join(place.home, 'goose-key'))}
const authMethods = [{ id: 'login', name: 'Log in', type: 'terminal', args: ['login'] }]
if (process.argv.includes('login')) {
  console.log('The word?')
  lines.on('line', (word) => word === 'please' ? (fs.writeFileSync(key, ''), process.exit(0)) : process.exit(4))
} else lines.on('line', (line) => {
  const { id, method } = JSON.parse(line)
  const answer = method === 'initialize' ? { result: { protocolVersion: 1, authMethods } }
    : fs.existsSync(key) ? { result: { sessionId: 's' } } : { error: { code: -32000, message: 'Sign in' } }
  console.log(JSON.stringify({ jsonrpc: '2.0', id, ...answer }))
})`
  writeFileSync(join(place.bin, 'goose'), program, { mode: 0o755 })
}

journey(
  'keeps the sign-in terminal open until the user has signed in, even after a reload',
  { on: ['phone', 'desktop'], prepare: installSignedOutAgent },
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
    async function begin() {
      const buttons = page.getByRole('button', { name: 'Sign in', exact: true })
      // Leaves out a button that has the accessible name but shows just an icon. The dialog opens
      // from the button with visible words.
      const withWords = buttons.filter({ hasText: 'Sign in' })
      // A phone first shows a button with only an icon.
      if (app.windowKind === 'phone' && (await withWords.count()) === 0) await app.press(buttons)
      // Repeat the press, because it misses the button while the notice with the button is still opening.
      await pressUntil(app, withWords.first(), page.getByRole('dialog', { name: 'Goose sign-in' }))
      await expect.poll(screen).toContain('The word?')
    }
    await begin()
    await run('now')
    await page.getByRole('dialog', { name: 'Goose sign-in failed' }).getByText('exit code 4').waitFor()
    await app.press(page.getByRole('button', { name: 'Close the sign-in' }))
    // A string name matches parts of names, so the dialog "Goose sign-in failed" would also match
    // the locator that `begin` waits for. It must be gone before the second attempt.
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await begin()
    // Phones may reload Quorvane while the user signs in on a website.
    await app.reload()
    await page.getByRole('dialog', { name: 'Goose sign-in' }).waitFor()
    // The question must still be on the screen after the reload, and the answer below must reach
    // the program that asked it.
    await expect.poll(screen).toContain('The word?')
    await run('please')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await expect.poll(() => page.getByRole('button', { name: 'Sign in', exact: true }).count()).toBe(0)
  },
)
