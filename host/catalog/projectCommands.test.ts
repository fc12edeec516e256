import { expect, it } from 'vitest'
import type { Project, ProjectScripts } from '../../renderer/contracts/records/projects/project.ts'
import { hostForFolders, testFolder } from '../git/testRepository.ts'

const { host } = hostForFolders()

it('keeps what others changed in the scripts while an edit was on its way', async () => {
  const run = async (command: object) =>
    (await host().client.post<{ project: Project }>('/api/projects/command', command)).project
  const { id: projectId } = await run({ kind: 'add-existing', path: testFolder().path })
  const edit = (scripts: ProjectScripts, scriptsBefore: ProjectScripts) =>
    run({ kind: 'update', projectId, patch: { scripts }, scriptsBefore })
  const action = (id: string, command = 'make') => ({ id, name: id, command })

  const before = { setupScript: 'npm ci', actions: [action('build')] }
  await edit(before, {})
  await edit({ ...before, actions: [action('build', 'make all'), action('test')] }, before)
  const { scripts } = await edit(
    { setupScript: 'pnpm i', actions: [action('build'), action('lint')] },
    before,
  )
  expect(scripts).toEqual({
    setupScript: 'pnpm i',
    actions: [action('build', 'make all'), action('test'), action('lint')],
  })
})
