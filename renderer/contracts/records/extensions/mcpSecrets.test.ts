import { expect, it } from 'vitest'
import { maskMcpSecrets, unmaskMcpSecrets } from './mcpSecrets.ts'
import { McpServerConfigSchema } from './mcpServer.ts'

const serverWith = (args: string[]) =>
  McpServerConfigSchema.parse({
    id: 'db',
    name: 'db',
    transport: { type: 'stdio', command: 'npx', args, env: { HOME: '/h' } },
  })

it.each([
  [['--api-key=s3cret=='], ['--api-key=<redacted>']],
  [
    ['-y', '--token', 's3cret', '--verbose'],
    ['-y', '--token', '<redacted>', '--verbose'],
  ],
  [
    ['run', '-e', 'GITHUB_ACCESS_TOKEN=s3cret'],
    ['run', '-e', 'GITHUB_ACCESS_TOKEN=<redacted>'],
  ],
  [
    ['--header', 'Authorization: Bearer s3cret'],
    ['--header', 'Authorization: <redacted>'],
  ],
  [['--header=X-Api-Key:s3cret'], ['--header=X-Api-Key:<redacted>']],
  [['postgresql://ada:s3cret@db.example/shop'], ['postgresql://ada:<redacted>@db.example/shop']],
  [
    ['--apiKey', 's3cret', '--apiKey', 'other'],
    ['--apiKey', '<redacted>', '--apiKey', '<redacted>'],
  ],
])('masks secrets in the arguments %j, and can restore them', (args, shown) => {
  const server = serverWith(args)
  const masked = maskMcpSecrets(server)
  expect(masked.transport).toMatchObject({ args: shown })
  expect(unmaskMcpSecrets(masked, [server])).toEqual(server)
})

it.each([
  [['-y', '@notes/server@1.2.3', '--port=80', '/home/ada/token', 'https://a.example/b:c@d']],
  [['--token', '--verbose', '--password-file=/run/pw', '--token-limit', '4000', 'monkey=1', 'C:\\key']],
])("doesn't mask arguments without secrets: %j", (args) => {
  expect(maskMcpSecrets(serverWith(args)).transport).toMatchObject({ args })
})

it('masks keys in a URL, and can restore them even if parameters were added before them', () => {
  const serverAt = (url: string) =>
    McpServerConfigSchema.parse({ id: 'web', name: 'web', transport: { type: 'http', url } })
  const server = serverAt('https://a.example/mcp?team=key&webApiKey=s3%2Bcret&token=other&token=')
  const masked = maskMcpSecrets(server)
  const shown = 'team=key&webApiKey=<redacted>&token=<redacted>&token='
  expect(masked.transport).toMatchObject({ url: `https://a.example/mcp?${shown}` })
  expect(
    unmaskMcpSecrets(serverAt(`https://a.example/v2?new=1&${shown}`), [server])?.transport,
  ).toMatchObject({
    url: 'https://a.example/v2?new=1&team=key&webApiKey=s3%2Bcret&token=other&token=',
  })
})
