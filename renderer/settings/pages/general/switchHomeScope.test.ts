import { expect, it } from 'vitest'
import { HOME_PROJECT_ID } from '../../../contracts/records/projects/project.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { testProject } from '../../../state/app/testStore.ts'
import { switchHomeScope } from './switchHomeScope.ts'

it('takes a new thread out of Home, with its text, when that is switched off', async () => {
  const written = { segments: [{ kind: 'text' as const, content: 'Bake' }], attachments: [] }
  useAppStore.setState({
    projects: [testProject(HOME_PROJECT_ID), testProject('p1')],
    view: { kind: 'draft', projectId: HOME_PROJECT_ID },
    draftContents: { [HOME_PROJECT_ID]: written },
  })
  switchHomeScope(true)
  expect(useAppStore.getState().view).toMatchObject({ projectId: HOME_PROJECT_ID })
  switchHomeScope(false)
  await expect.poll(() => useAppStore.getState().view).toMatchObject({ projectId: 'p1' })
  expect(useAppStore.getState().draftContents).toEqual({ p1: written })
})
