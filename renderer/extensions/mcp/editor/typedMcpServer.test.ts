import { expect, it } from 'vitest'
import type { McpServerConfig } from '../../../contracts/records/extensions/mcpServer.ts'
import { blankMcpServerForm } from './serverForm.ts'
import { withoutSecrets } from './typedMcpServer.ts'

const stored: McpServerConfig = {
  id: 'a',
  name: 'notes',
  description: '',
  enabled: true,
  timeoutMs: 30_000,
  transport: { type: 'stdio', command: 'npx', args: [], env: { KEY: 'old secret' } },
}

it('keeps the unsaved form of an MCP server without its secrets', () => {
  const program = {
    ...blankMcpServerForm(),
    command: 'npx',
    argsText: '-y notes --api-key=hush',
    envText: 'KEY=old secret\nTOKEN=new secret',
  }
  expect(withoutSecrets(program, stored)).toEqual({
    ...program,
    argsText: '-y notes --api-key=',
    envText: 'KEY=<redacted>\nTOKEN=',
  })
  const remote = {
    ...blankMcpServerForm(),
    transportType: 'http' as const,
    url: 'https://a.example/mcp?apiKey=hush&team=4',
    headersText: 'Authorization: Bearer hush',
  }
  expect(withoutSecrets(remote, undefined)).toEqual({
    ...remote,
    url: 'https://a.example/mcp?apiKey=&team=4',
    headersText: 'Authorization: ',
  })
})
