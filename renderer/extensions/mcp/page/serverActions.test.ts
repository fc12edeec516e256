import { expect, it } from 'vitest'
import type { McpServerConfig } from '../../../contracts/records/extensions/mcpServer.ts'
import { changeMcpServer, removeMcpServer } from './serverActions.ts'

const server = (name: string): McpServerConfig => ({
  id: name,
  name,
  description: '',
  enabled: true,
  timeoutMs: 1000,
  transport: { type: 'http', url: 'https://notes.example', headers: {} },
})

it('keeps every change of a list, however fast they come', async () => {
  let servers = ['first', 'second', 'third'].map(server)
  const source = {
    servers,
    loadServers: async () => servers,
    saveServers: async (changed: McpServerConfig[]) => void (servers = changed),
  }
  await Promise.all([
    removeMcpServer(source, 'first', undefined),
    changeMcpServer(source, 'third', (known) => ({ ...known, enabled: false }), undefined),
    removeMcpServer(source, 'second', undefined),
  ])
  expect(servers).toEqual([{ ...server('third'), enabled: false }])
})
