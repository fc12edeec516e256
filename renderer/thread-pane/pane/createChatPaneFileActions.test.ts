/*
 * Checks that the chat sidebar gets the project's location, which it needs to shorten paths, but
 * nothing to open or reveal a file with.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { testProject } from '../../state/app/testStore.ts'
import { makeFilesRootContext } from '../../state/files/filesRoot.ts'
import { createChatPaneFileActions } from './createChatPaneFileActions.ts'

afterEach(() => vi.unstubAllGlobals())

it("offers no file actions in a browser's chat sidebar", () => {
  // Must come before the actions are created, because the surface is checked during that call.
  vi.stubGlobal('location', { search: '?surface=chat-sidebar' })
  const project = testProject('p1')
  const targetContext = makeFilesRootContext(project)
  const { projectLocation, ...actions } = createChatPaneFileActions({ project, targetContext })
  expect(projectLocation).toEqual(project.location)
  expect(Object.values(actions).filter(Boolean)).toEqual([])
})
