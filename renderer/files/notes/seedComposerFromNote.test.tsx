/*
 * Checks that seeding the composer from a note does two things in one call: it switches the app to
 * a draft thread in the project and clears the mobile page covering it.
 */
import { expect, it } from 'vitest'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { seedComposerFromNote } from './seedComposerFromNote.ts'

it('closes the notes on a phone to show the new thread', () => {
  useAppStore.setState({ projects: [testProject('shop')] })
  usePanelStore.getState().openMobileUtilityPage('notes')
  seedComposerFromNote('shop', 'Order flour')
  expect(useAppStore.getState().view).toMatchObject({ kind: 'draft', projectId: 'shop' })
  expect(usePanelStore.getState().mobileUtilityPage).toBeNull()
})
