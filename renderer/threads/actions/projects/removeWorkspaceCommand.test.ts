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
  'when the current workspace is removed %s, switches to the one that gets its projects',
  (_where, remove) => {
    remove()
    expect(currentWorkspaceId()).toBe('work')
  },
)

it('keeps the current workspace when another one is removed', () => {
  removeWorkspaceCommand('work')
  expect(currentWorkspaceId()).toBe('club')
})
