import { afterEach, expect, it, vi } from 'vitest'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { overlayOptimisticPatch } from '../../../state/app/pendingEdits.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { testProject } from '../../../state/app/testStore.ts'
import { settled, startOwningHost, stopFakeHosts } from '../testActions.ts'
import { setProjectScripts, toggleProjectPinnedBranch } from './projectSettings.ts'
import { setProjectDisabledCommand } from './setProjectDisabledCommand.ts'

afterEach(stopFakeHosts)

it.each<[string, Partial<Project>, () => void]>([
  ['is enabled again', { disabled: true }, () => setProjectDisabledCommand('p', false)],
  ['lost its last pin', { pinnedBranches: ['main'] }, () => toggleProjectPinnedBranch('p', 'main')],
])('recognises that the host has confirmed the change when a project %s', async (_name, fields, change) => {
  const project = testProject('p', fields)
  useAppStore.setState({ projects: [project] })
  const { commands } = startOwningHost()
  change()
  await settled()
  const [{ patch } = {}] = commands as { patch?: object }[]
  const members = Object.entries({ ...project, ...patch }).filter(([, value]) => value !== null)
  const row = Object.fromEntries(members) as Project
  const { edits } = overlayOptimisticPatch(useAppStore.getState().pendingEditsByProjectId.p, row)
  expect(edits).toBeUndefined()
})

it('combines quick edits of scripts, and tells the host which version they replace', async () => {
  useAppStore.setState({ projects: [testProject('p', { scripts: { setupScript: 'a' } })] })
  const { commands } = startOwningHost()
  for (const setupScript of ['ab', 'abc', 'abcd']) setProjectScripts('p', { setupScript })
  await vi.waitFor(() =>
    expect(commands).toMatchObject([
      { patch: { scripts: { setupScript: 'ab' } }, scriptsBefore: { setupScript: 'a' } },
      { patch: { scripts: { setupScript: 'abcd' } }, scriptsBefore: { setupScript: 'ab' } },
    ]),
  )
})
