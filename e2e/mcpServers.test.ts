/*
 * Drives the settings for MCP servers as a user would, and checks the outcome on the page, in a
 * thread's history or in an exported file. The first journey adds a server through the form and
 * lets a scripted agent call its tools. The others sign in to a server that demands it, talk to an
 * app embedded in a thread, and import and export a list. Desktop windows connect to a server on
 * their own, while other windows need a press on its check button, so several steps depend on the
 * kind of window.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect } from 'vitest'
import { startSignInServer } from '../host/testing/startSignInServer.ts'
import { journey } from './harness/journey.ts'
import { addMcpServer, DOUGH, EVERYTHING, mcpServer, openMcpServers, program } from './steps/mcpServers.ts'
import { installOpener, lastOpened } from './world/systemOpener.ts'
import { scripted } from './world/world.ts'

journey(
  'adds an MCP server, disables one of its tools, and lets an agent use the others',
  { on: ['browser', 'desktop', 'phone'] },
  async (app) => {
    const { page, press, world } = app
    const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
    const field = (name: string) => page.getByRole('dialog').getByRole('textbox', { name })
    await openMcpServers(app)
    await press(button('Add server'))
    await field('Name').fill('everything')
    // The command is still empty, so this press must leave the dialog open and show an alert. The
    // next steps complete the same dialog.
    await press(page.getByRole('dialog').getByRole('button', { name: 'Add', exact: true }))
    await page.getByRole('alert').filter({ hasText: 'Enter the command' }).waitFor()
    await field('Command').fill(process.execPath)
    // Each argument gets its own double quotes, so that one containing a space, such as a path,
    // stays in one piece.
    await field('Arguments').fill(EVERYTHING.map((argument) => `"${argument}"`).join(' '))
    await press(page.getByRole('dialog').getByRole('button', { name: 'Add', exact: true }))
    const row = mcpServer(app, 'everything')
    // In a browser, the page only starts MCP servers when the user asks, because they run on another machine.
    if (app.windowKind !== 'desktop') await press(row.getByRole('button', { name: 'Check everything' }))
    await row.getByText('Connected').waitFor()
    await press(row.getByRole('button', { name: '13 tools' }))
    await press(page.getByRole('switch', { name: 'get-env' }).locator('xpath=ancestor::label'))
    // Polls the host, because the press can return before the change is saved. The thread below
    // must not start earlier, or its agent could still use `get-env`.
    await expect
      .poll(async () =>
        JSON.stringify(await world.client.get('/api/settings/mcp-servers')).includes(
          '"disabledTools":["get-env"]',
        ),
      )
      .toBe(true)

    // The first step names only the server and yields its list of tools, the second gets an echo,
    // and the third is refused. The three expectations below check these results in the same
    // order.
    const thread = await world.addThread({
      title: 'Use a tool',
      prompt: scripted(
        'Use it',
        { mcp: 'everything' },
        { mcp: 'everything', tool: 'echo', input: { message: 'good morning' } },
        { mcp: 'everything', tool: 'get-env' },
      ),
    })
    const said = JSON.stringify(await world.client.get(`/api/threads/${thread.id}/history`))
    // In alphabetical order, `get-env` would stand between `get-annotated-message` and the names
    // that begin with `get-res`. The match therefore also shows that the disabled tool isn't
    // offered.
    expect(said).toMatch(/everything offers echo, get-annotated-message, get-res/)
    expect(said).toContain('Echo: good morning')
    expect(said).toContain('Tool disabled by Quorvane: get-env')
  },
)

journey(
  'signs in to an MCP server in the browser, and signs out again',
  { on: ['browser', 'desktop'], prepare: installOpener },
  async (app) => {
    const { page, press, world, windowKind } = app
    const service = await startSignInServer()
    try {
      await addMcpServer(world, { name: 'guarded', transport: { type: 'http', url: service.url } })
      // The server was added outside the page. A desktop window takes it up by reloading, where
      // the other windows press the check button below.
      if (windowKind === 'desktop') await app.reload()
      await openMcpServers(app)
      const row = mcpServer(app, 'guarded')
      if (windowKind !== 'desktop') await press(row.getByRole('button', { name: 'Check guarded' }))
      await press(row.getByRole('button', { name: 'Sign in' }))
      if (windowKind === 'desktop') {
        const opened = () => lastOpened(world)
        await expect.poll(opened).toContain('/authorize')
        // Kept to tell the two attempts apart. The old address also contains `/authorize`, so
        // waiting for that text again would succeed at once.
        const firstPage = opened()
        // The user must be able to open the sign-in page again after closing it.
        await press(row.getByRole('button', { name: 'Sign in' }))
        await expect.poll(opened).not.toBe(firstPage)
        await fetch(opened())
        await page.getByText('Signed in to guarded.').waitFor()
      } else {
        const link = page.getByRole('link', { name: 'Open the sign-in page' })
        // `fetch` follows redirects, so `lastPage.url` is the address at which the sign-in ended,
        // not the one in the link. A user would copy it from the address bar.
        const lastPage = await fetch((await link.getAttribute('href')) ?? '')
        // Phones may reload Quorvane while the user is on the sign-in page.
        await app.reload()
        await openMcpServers(app)
        await page.getByRole('textbox', { name: 'Address of the last page' }).fill(lastPage.url)
        await press(page.getByRole('button', { name: 'Complete sign-in' }))
        await press(row.getByRole('button', { name: /^Check guarded/ }))
      }
      await row.getByText('1 tool').waitFor()
      await press(row.getByRole('button', { name: 'Sign out of guarded' }))
      await row.getByText('Sign-in required').waitFor()
    } finally {
      service.close()
    }
  },
)

journey(
  "shows an MCP tool's app, which can call its server",
  { on: ['browser', 'phone'], expectedErrors: [/ERR_/] },
  async (app) => {
    const { page, press, world } = app
    await addMcpServer(world, { name: 'dough', transport: program(DOUGH) })
    const prompt = scripted('Look', { mcp: 'dough', tool: 'show-dough', input: { loaves: 4 } })
    const thread = await world.addThread({ title: 'Look at the dough', prompt })
    await app.openThread(thread)
    // The app sits two frames deep. Locators are resolved anew at each use, so this one still
    // works after the thread has been left and opened again.
    const shown = page.frameLocator('[data-quorvane-mcp-app] iframe').frameLocator('iframe')
    await shown.getByText('Dough for 4 loaves').waitFor()
    await press(shown.getByRole('button', { name: 'How warm is it?' }))
    await shown.getByText('27 °C').waitFor()

    // An MCP app that comes into view while the host is away must appear once the host is back.
    await app.openThread(world.threads.finished)
    await app.restartHost(async () => {
      await app.openThread(thread)
      await page.getByText("The preview can't be shown.").waitFor()
    })
    // Nothing is pressed or reopened after the restart, so the app has to recover by itself.
    await shown.getByText('Dough for 4 loaves').waitFor()
  },
)

journey(
  'imports and exports a list of MCP servers, and rejects an invalid one',
  { on: ['browser'] },
  async (app) => {
    const { page, press, world } = app
    await openMcpServers(app)
    // Writes the text to a file and picks it in the page's file chooser. The wait for the chooser
    // begins before the press, since the event could otherwise be missed. Each call overwrites the
    // same file.
    async function importFile(text: string): Promise<void> {
      const path = join(world.folder, 'servers.json')
      await writeFile(path, text)
      const [chooser] = await Promise.all([
        page.waitForEvent('filechooser'),
        press(page.getByRole('button', { name: 'Import from a file' })),
      ])
      await chooser.setFiles(path)
    }
    // This entry has neither a `command` nor a `url`, so nothing in the file can be used.
    await importFile('{"mcpServers": {"notes": {}}}')
    await page.getByText('This file contains no valid MCP servers.').waitFor()
    await importFile('{"mcpServers": {"notes": {"command": "notes"}, "Kasse & Lager": {"command": "till"}}}')
    await page.getByText('Change these: Kasse & Lager').waitFor()
    // This list lacks the outer `mcpServers` key and must be accepted all the same. `docs` gives
    // only a `url`, from which the type `http` in the export below is derived.
    await importFile(
      JSON.stringify({ notes: { command: 'notes' }, docs: { url: 'https://docs.example/mcp' } }),
    )
    // An imported server starts switched off, which the export shows as `enabled: false`.
    await mcpServer(app, 'docs').getByText('Off').waitFor()
    await page.getByText('This file contains no valid MCP servers.').waitFor({ state: 'detached' })
    await press(page.getByRole('button', { name: 'Delete notes' }))
    await mcpServer(app, 'notes').waitFor({ state: 'detached' })
    const [download] = await Promise.all([
      page.waitForEvent('download'),
      press(page.getByRole('button', { name: "Export this host's servers" })),
    ])
    // Compares the whole file, so the deleted `notes` must be gone, and values that the import
    // filled in, such as the timeout, must be written out.
    expect(JSON.parse(await readFile(await download.path(), 'utf8'))).toEqual({
      mcpServers: {
        docs: { type: 'http', url: 'https://docs.example/mcp', timeoutMs: 30_000, enabled: false },
      },
    })
  },
)
