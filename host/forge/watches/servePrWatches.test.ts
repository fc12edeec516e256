import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { type PrWatch, PrWatchSchema } from '../../../renderer/contracts/records/automation/prWatch.ts'
import type { Thread } from '../../../renderer/contracts/records/threads/thread.ts'
import { PRACTICE_AGENT_KIND } from '../../agents/practiceAgent.ts'
import { hasGh } from '../../testing/forge/startForge.ts'
import { startHostWithForge } from '../../testing/forge/startHostWithForge.ts'
import { readConversation } from '../../testing/readHistory.ts'
import { addProject } from '../../testing/startConversation.ts'

const PATH = '/api/pr-watches'

describe.skipIf(!hasGh)('watched pull requests', () => {
  it('gives a failed check to an agent, in a checkout of the branch', async () => {
    const { host, shop, project } = await startHostWithForge()
    const projectId = await addProject(host.client, project.path)
    project.write({ '.gitignore': '.env\n', '.env': 'KEY=1\n' })
    const scripts = { actions: [], worktreeCopyPatterns: ['.env'], setupScript: 'cp .env ready' }
    const worktreeLocation = { mode: 'project-relative' }
    await host.client.post('/api/projects/command', {
      kind: 'update',
      projectId,
      patch: { scripts, worktreeLocation },
    })
    const sha = shop.commit('cakes', 'Sell cakes', { 'cakes.ts': 'export {}\n' })
    shop.open({ title: 'Sell cakes', head: 'cakes' })
    shop.run('cakes', 'Tests', { unit: 'failure' })

    const about = { projectId, prNumber: 1 }
    const read = async () =>
      (await host.client.get<{ watch: PrWatch | null }>(`${PATH}?projectId=${projectId}&prNumber=1`)).watch
    expect(await read()).toBeNull()
    const { watch } = await host.client.post<{ watch: PrWatch }>(`${PATH}/scoped`, {
      ...about,
      headBranch: 'cakes',
      watchEnabled: true,
      autoMerge: false,
      agentKind: PRACTICE_AGENT_KIND,
      config: { model: 'quick' },
      reviewScope: {
        account: { forge: 'github', host: 'github.com', login: 'robin' },
        repository: 'team/shop',
      },
    })
    expect(PrWatchSchema.parse(watch)).toMatchObject(about)

    const threads = async () => (await host.client.get<{ threads: Thread[] }>('/api/threads')).threads
    await expect.poll(async () => (await threads())[0]?.worktreePath).toBeDefined()
    const [thread] = await threads()
    const worktree = thread!.worktreePath!
    expect(thread).toMatchObject({ title: 'Fix the checks of #1', projectId, worktreeBranch: 'cakes' })
    expect(dirname(worktree)).toBe(join(project.path, '.quorvane', 'worktrees'))
    expect(readFileSync(join(worktree, 'ready'), 'utf8')).toBe('KEY=1\n')
    expect(project.git('-C', worktree, 'rev-parse', 'HEAD', '--abbrev-ref', '@{upstream}').trim()).toBe(
      `${sha}\norigin/cakes`,
    )
    await expect
      .poll(async () => JSON.stringify(await readConversation(host.client, thread!.id)))
      .toContain('Tests · unit')
    expect(host.notices).toContainEqual(expect.objectContaining({ name: 'onPrWatchStatus' }))

    await host.client.remove(PATH, about)
    expect(await read()).toBeNull()
  })

  it("asks only once whether to trust a contributor's branch, and runs no setup script there", async () => {
    const { host, shop, project } = await startHostWithForge()
    const projectId = await addProject(host.client, project.path)
    const scripts = { actions: [], setupScript: 'touch ready' }
    await host.client.post('/api/projects/command', { kind: 'update', projectId, patch: { scripts } })
    shop.commit('cakes', 'Sell cakes', { 'cakes.ts': 'export {}\n' })
    shop.open({ title: 'Sell cakes', head: 'cakes' })
    shop.run('cakes', 'Tests', { unit: 'failure' })
    // This setting makes the remote branch a copy of the pull request, which anyone may have opened.
    project.git('config', '--add', 'remote.origin.fetch', '+refs/pull/1/head:refs/remotes/origin/cakes')
    const about = { projectId, prNumber: 1 }
    const agent = { agentKind: PRACTICE_AGENT_KIND, config: { model: 'quick' } }
    const watch = { ...about, ...agent, headBranch: 'cakes', watchEnabled: true, autoMerge: false }
    await host.client.post(PATH, watch)
    const threads = async () => (await host.client.get<{ threads: Thread[] }>('/api/threads')).threads
    await expect.poll(threads).toMatchObject([{ attention: 'needs_reply' }])
    await host.client.post(`${PATH}/check`, about)
    const [thread, ...others] = await threads()
    expect(others).toEqual([])
    expect(existsSync(join(thread!.worktreePath!, 'ready'))).toBe(false)
  })

  it.each([
    ['a member with write access', []],
    ['the owner of a fork', ['robin']],
  ])('ignores comments by members with read-only access if the user is %s', async (_name, readers) => {
    const { host, forge, shop, project } = await startHostWithForge()
    const projectId = await addProject(host.client, project.path)
    forge.people.push({ login: 'grace' }, { login: 'linus' })
    shop.readers.push('linus', ...readers)
    shop.commit('cakes', 'Sell cakes', { 'cakes.ts': 'export {}\n' })
    const threads = ['linus', 'grace'].map((author) => ({
      id: `T_${author}`,
      path: 'cakes.ts',
      side: 'RIGHT' as const,
      isResolved: false,
      isOutdated: false,
      comments: [{ id: `C_${author}`, author, body: 'Typo?', createdAt: '', reactions: [] }],
    }))
    // On the forge, every comment on a line belongs to a review, so each author needs one.
    const reviews = ['linus', 'grace'].map((author) => {
      return { id: `R_${author}`, author, state: 'COMMENTED' as const, body: '', submittedAt: '' }
    })
    shop.open({ title: 'Sell cakes', head: 'cakes', threads, reviews })
    await host.client.post(PATH, {
      projectId,
      prNumber: 1,
      headBranch: 'cakes',
      watchEnabled: true,
      autoMerge: false,
      agentKind: PRACTICE_AGENT_KIND,
      config: { model: 'quick' },
    })
    const said = async () => {
      const [thread] = (await host.client.get<{ threads: Thread[] }>('/api/threads')).threads
      return thread ? JSON.stringify(await readConversation(host.client, thread.id)) : ''
    }
    await expect.poll(said).toContain('grace: Typo?')
    expect(await said()).not.toContain('linus')
  })
})
