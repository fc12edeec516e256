/*
 * Checks that turning Home off moves an open Home draft, with its text, to another project. The
 * same steps run for a draft that fills the view and for one in a pane beside a thread.
 */
import { expect, it } from 'vitest'
import { HOME_PROJECT_ID } from '../../../contracts/records/projects/project.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { testProject, testThread } from '../../../state/app/testStore.ts'
import { createDraftPaneId } from '../../../state/drafts/draftPaneId.ts'
import type { WorkspaceView } from '../../../state/view/workspaceView.ts'
import { switchHomeScope } from './switchHomeScope.ts'

it.each<[string, WorkspaceView, object]>([
  ['the only pane', { kind: 'draft', projectId: HOME_PROJECT_ID }, { projectId: 'p1' }],
  [
    'one of two panes',
    { kind: 'thread', panes: ['t1', createDraftPaneId(HOME_PROJECT_ID)] },
    { panes: ['t1', expect.stringMatching(/^draft:p1#/)] },
  ],
])(
  'turning Home off moves its draft and the text to another project (the draft is %s)',
  (_name, view, moved) => {
    const written = { segments: [{ kind: 'text' as const, content: 'Bake' }], attachments: [] }
    useAppStore.setState({
      projects: [testProject(HOME_PROJECT_ID), testProject('p1')],
      threads: [testThread('t1', { projectId: 'p1' })],
      view,
      draftContents: { [HOME_PROJECT_ID]: written },
    })
    // Turning Home on must leave the view as it is, although switchHomeScope goes through the
    // drafts in that case too.
    switchHomeScope(true)
    expect(useAppStore.getState().view).toEqual(view)
    switchHomeScope(false)
    // The new pane's ID is matched only up to "draft:p1#", because the rest is generated.
    expect(useAppStore.getState().view).toMatchObject(moved)
    // The text must now be stored under p1 alone, with nothing left under Home.
    expect(useAppStore.getState().draftContents).toEqual({ p1: written })
  },
)
