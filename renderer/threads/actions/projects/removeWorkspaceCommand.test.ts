import { beforeEach, expect, it } from 'vitest'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { currentWorkspaceId, setActiveWorkspaceId } from '../../../remote/rows/activeWorkspace.ts'
import { removeWorkspaceCommand } from './removeWorkspaceCommand.ts'

const workspace = (id: string) => ({ id, name: id, icon: 'heart', createdAt: '2026-01-01T00:00:00.000Z' })

beforeEach(() => {
  useSharedSettingsStore.setState({ workspaces: ['work', 'hobby', 'club'].map(workspace) })
  setActiveWorkspaceId('club')
})

it.each<[string, () => void]>([
  ['in this window', () => removeWorkspaceCommand('club')],
  ['in another window', () => useSharedSettingsStore.getState().removeWorkspace('club')],
])(
  'switches to the workspace that gets the projects when the current one is removed %s',
  (_where, remove) => {
    remove()
    expect(currentWorkspaceId()).toBe('work')
  },
)

it('keeps the current workspace when another one is removed', () => {
  removeWorkspaceCommand('work')
  expect(currentWorkspaceId()).toBe('club')
})
