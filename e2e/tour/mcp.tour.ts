/*
 * Walks through the settings for MCP servers: the empty list, a long list, a server's tools, both
 * ways of adding one, importing, a project's own page and an app shown in a thread. Stops that
 * need servers add them through `addMcpServer` in their `seed`, and all but `app` begin their
 * `reach` with `openMcpServers`. Where a server's state matters, the stops press its Check button
 * first, except on the desktop.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { TourStops } from '../harness/walkStop.ts'
import { addMcpServer, DOUGH, EVERYTHING, mcpServer, openMcpServers, program } from '../steps/mcpServers.ts'
import { scripted } from '../world/world.ts'

const LONG_ADDRESS = 'https://a-service-with-a-rather-long-name.example.com/organisations/bakery/mcp'

export const stops: TourStops = {
  empty: {
    async reach(app) {
      await openMcpServers(app)
      await app.page.getByText('No MCP servers yet').waitFor()
    },
  },
  servers: {
    // The list mixes a server that starts, one whose command doesn't exist and one that is
    // disabled and has a long name and address. Only the first two are enabled, so only they are
    // checked in `reach`.
    async seed(world) {
      await addMcpServer(world, {
        name: 'everything',
        description: "The protocol's reference server",
        transport: program(EVERYTHING),
      })
      await addMcpServer(world, { name: 'gone', transport: { type: 'stdio', command: '/no/such/program' } })
      await addMcpServer(world, {
        name: 'tickets-of-the-whole-company',
        enabled: false,
        transport: { type: 'http', url: LONG_ADDRESS },
      })
      // Adds `branch-office-1` to `branch-office-12`, which brings the list to 15 servers. They
      // are disabled, so their made-up addresses needn't answer.
      for (let number = 1; number <= 12; number += 1)
        await addMcpServer(world, {
          name: `branch-office-${number}`,
          enabled: false,
          transport: { type: 'http', url: `https://office-${number}.example.com/mcp` },
        })
    },
    async reach(app) {
      const { press } = app
      await openMcpServers(app)
      // The desktop window gets no press, so there the waits below rely on the servers being
      // checked without one.
      for (const name of ['everything', 'gone'])
        if (app.windowKind !== 'desktop')
          await press(mcpServer(app, name).getByRole('button', { name: `Check ${name}` }))
      await mcpServer(app, 'everything').getByText('Connected').waitFor()
      await mcpServer(app, 'gone').getByText("The server's command couldn't be started.").waitFor()
    },
  },
  tools: {
    seed: (world) => addMcpServer(world, { name: 'everything', transport: program(EVERYTHING) }),
    async reach(app) {
      const { press } = app
      await openMcpServers(app)
      const row = mcpServer(app, 'everything')
      if (app.windowKind !== 'desktop') await press(row.getByRole('button', { name: 'Check everything' }))
      // The number is part of the button's name, so this step fails if `EVERYTHING` comes to offer
      // more or fewer tools. It also needs a finished check, because the tools aren't known
      // before.
      await press(row.getByRole('button', { name: '13 tools' }))
      await app.page.getByRole('switch', { name: 'echo' }).waitFor()
    },
  },
  editor: {
    async reach(app) {
      const { page, press } = app
      await openMcpServers(app)
      await press(page.getByRole('button', { name: 'Add server' }))
      const dialog = page.getByRole('dialog')
      await press(dialog.getByRole('button', { name: 'Environment variables' }))
      // The name is still empty here on purpose: pressing Add brings up the message that the stop
      // shows. `exact` keeps longer names that contain "Add" from matching.
      await press(dialog.getByRole('button', { name: 'Add', exact: true }))
      await dialog.getByText('Enter a name.').waitFor()
    },
  },
  json: {
    // `openMcpServers` takes the whole app, so the object is put together again from its parts.
    // Such a copy holds only the app's own properties, not what it might inherit.
    async reach({ page, press, ...app }) {
      await openMcpServers({ page, press, ...app })
      await press(page.getByRole('button', { name: 'Add server' }))
      await press(page.getByRole('tab', { name: 'JSON' }))
      await page.getByRole('textbox', { name: 'Server as JSON' }).waitFor()
    },
  },
  'import-from-agents': {
    on: ['desktop'],
    // This runs on files alone: it writes a Claude configuration with one local and one remote
    // server, for the import to find. An existing file of that name is overwritten.
    prepare({ home }) {
      const notes = { command: 'notes-server', args: ['--all'] }
      // The single quotes keep `${TICKETS}` as literal text, so the file holds a reference to a
      // variable and no value.
      const tickets = { url: 'https://tickets.example/mcp', headers: { Authorization: 'Bearer ${TICKETS}' } }
      writeFileSync(join(home, '.claude.json'), JSON.stringify({ mcpServers: { notes, tickets } }))
    },
    async reach(app) {
      const { page, press } = app
      await openMcpServers(app)
      await press(page.getByRole('button', { name: 'Import from other agents' }))
      await press(page.getByRole('button', { name: 'Show the servers of Claude' }))
      await page.getByText("Contains values that aren't copied").waitFor()
    },
  },
  'of-a-project': {
    alone: true, // Other stops add MCP servers, but this one shows a project without any.
    async reach(app) {
      const { page, press } = app
      await openMcpServers(app)
      await press(page.getByRole('button', { name: 'Open a project' }))
      await press(page.getByRole('menuitem', { name: 'bakery' }))
      await page.getByText('Tools for agents in this project').waitFor()
      // Wait for the last match, because the previous page shows the same text until it has disappeared.
      await page.getByText('No MCP servers yet').last().waitFor()
    },
  },
  app: {
    on: ['browser', 'phone'],
    async seed(world) {
      // The server has to be there before the thread, whose script calls its tool. The input of 4
      // loaves comes back in the text 'Dough for 4 loaves'.
      await addMcpServer(world, { name: 'dough', transport: program(DOUGH) })
      const prompt = scripted('Look', { mcp: 'dough', tool: 'show-dough', input: { loaves: 4 } })
      await world.addThread({ title: 'Look at the dough', prompt })
    },
    async reach({ page, openThread }) {
      await openThread({ title: 'Look at the dough' })
      // The app's content sits in a frame within a frame. A locator for the outer one alone
      // wouldn't find the text.
      const app = page.frameLocator('[data-quorvane-mcp-app] iframe').frameLocator('iframe')
      await app.getByText('Dough for 4 loaves').waitFor()
    },
  },
}
