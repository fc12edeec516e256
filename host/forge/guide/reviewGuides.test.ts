import { dirname, join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { installStandInAgent } from '../../../e2e/world/standInAgent.ts'
import { sha256Hex } from '../../../renderer/contracts/helpers/sha256.ts'
import { hasGh } from '../../testing/forge/startForge.ts'
import { startHostWithForge } from '../../testing/forge/startHostWithForge.ts'

const stop = (fields: object) => ({ title: 'Prices', body: 'They round up.', ...fields })
const answer = JSON.stringify({
  summary: 'Cakes are sold.',
  stops: [
    stop({
      files: ['gâteaux.ts', 'made-up.ts'],
      excerpts: [{ path: 'gâteaux.ts', startLine: 2, endLine: 9 }],
    }),
    stop({ lookClosely: 'yes', excerpts: [{ path: 'made-up.ts', startLine: 1, endLine: 1 }] }),
  ],
})

describe.skipIf(!hasGh)('review guides', () => {
  it('are written by an agent, quote the real changes, and become stale after new commits', async () => {
    const { shop, call } = await startHostWithForge()
    installStandInAgent({ bin: join(dirname(shop.folder), 'bin') }, 'opencode', {
      models: { one: 'One' },
      says: `Here you are:\n\`\`\`json\n${answer}\n\`\`\``,
    })
    shop.commit('cakes', 'Sell cakes', { 'gâteaux.ts': 'one\ntwo\nthree\n' })
    shop.open({ title: 'Sell cakes', head: 'cakes' })

    const read = () => call('forgeGetPrReviewGuide', { prNumber: 1 })
    // Without a guide the status is `ready` too. Clients recognize this case by the missing
    // `guide`.
    expect(await read()).toEqual({ status: 'ready', stale: false })
    const writer = { prNumber: 1, agentKind: 'opencode', selection: { model: 'one' } }
    expect(await call('forgeWritePrReviewGuide', writer)).toMatchObject({ status: 'generating' })
    // The request returns before the agent has finished, so the result has to be polled.
    await expect.poll(async () => (await read()).status).toBe('ready')

    const { diff } = await call('forgeGetPrDiff', { prNumber: 1 })
    expect(await read()).toMatchObject({
      stale: false,
      diffHash: sha256Hex(diff),
      guide: {
        summary: 'Cakes are sold.',
        stops: [
          {
            files: ['gâteaux.ts'],
            excerpts: [{ path: 'gâteaux.ts', startLine: 2, endLine: 3, text: 'two\nthree' }],
          },
          { lookClosely: false, excerpts: [] },
        ],
      },
    })
    // The stored guide isn't deleted by the commit, only reported as stale.
    shop.commit('cakes', 'More cakes', { 'gâteaux.ts': 'one\n' })
    expect(await read()).toMatchObject({ stale: true })
  })
})
