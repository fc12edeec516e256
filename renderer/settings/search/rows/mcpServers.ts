/*
 * Describes the two rows of the MCP servers page, both visible in each kind of window.
 */
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

/**
 * The keywords list transports and `oauth`, so that a search for a technical term finds the page.
 */
export const MCP_SERVERS_ROWS = defineRows('mcpServers', {
  projects: {
    title: msg('Servers of one project'),
    description: msg('A project can have MCP servers that no other project gets.'),
    keywords: 'mcp tools',
  },
  manage: {
    title: msg('MCP servers'),
    description: msg('Add, check and turn off the servers that give your agents tools.'),
    keywords: 'mcp tools model context protocol stdio http sse oauth import export',
  },
})
