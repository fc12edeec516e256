/*
 * Checks that an agent is offered servers without `namedIn` and those from a trusted folder, in
 * the order given, but not one from a distrusted folder.
 */
import { expect, it } from 'vitest'
import { McpServerConfigSchema } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import { testFolder } from '../git/testRepository.ts'
import { distrustFolder } from '../testing/trustFolders.ts'
import { offerServers } from './offerServers.ts'

it('gives agents no MCP server that the files of an untrusted project name', async () => {
  const [known, stranger] = [testFolder().path, testFolder().path]
  // Only this folder is marked. The server of `known` is still expected below, so a test folder
  // counts as trusted until it is marked.
  distrustFolder(stranger)
  const server = (name: string, namedIn?: string) => ({
    ...McpServerConfigSchema.parse({ id: name, name, transport: { type: 'stdio', command: 'node' } }),
    namedIn,
  })
  const wanted = [server('own'), server('known', known), server('stranger', stranger)]
  const offered = offerServers(wanted, {
    dataDir: known,
    isSignedIn: () => false,
    signedIn: (one) => Promise.resolve(one),
  })
  const names = (await offered.entriesFor(undefined)).map(({ name }) => name)
  expect(names).toEqual(['own', 'known'])
})
