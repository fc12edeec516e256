import { createRequire } from 'node:module'
import { fileURLToPath } from 'node:url'
import type { AppWindow } from '../harness/appWindow.ts'
import type { World } from '../world/world.ts'
import { goToSetting } from './settings.ts'

const { resolve } = createRequire(import.meta.url)

/** The arguments with which Node.js starts the MCP project's reference server. */
export const EVERYTHING = [resolve('@modelcontextprotocol/server-everything/dist/index.js'), 'stdio']
/** The arguments with which Node.js starts an MCP server whose tool shows an MCP app. */
export const DOUGH = [fileURLToPath(new URL('../../host/testing/mcpAppServer.mjs', import.meta.url))]

export const openMcpServers = (app: AppWindow) => goToSetting(app, 'MCP servers', 'mcpServers.manage')

/** The row of a server in the list of MCP servers. */
export const mcpServer = ({ page }: AppWindow, name: string) =>
  page.getByRole('listitem', { name, exact: true })

export const addMcpServer = ({ client }: World, server: { name: string; [member: string]: unknown }) =>
  client.post('/api/settings/mcp-servers/command', {
    kind: 'upsert',
    scope: { kind: 'global' },
    server: { id: server.name, timeoutMs: 60_000, ...server },
  })

export const program = (args: readonly string[]) => ({ type: 'stdio', command: process.execPath, args })
