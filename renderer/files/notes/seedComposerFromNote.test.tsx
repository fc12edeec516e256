import { expect, it } from 'vitest'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { seedComposerFromNote } from './seedComposerFromNote.ts'

it('shows the new thread also on a phone, where the notes lie over it', () => {
  useAppStore.setState({ projects: [testProject('shop')] })
  usePanelStore.getState().openMobileUtilityPage('notes')
  seedComposerFromNote('shop', 'Order flour')
  expect(useAppStore.getState().view).toMatchObject({ kind: 'draft', projectId: 'shop' })
  expect(usePanelStore.getState().mobileUtilityPage).toBeNull()
})
