/*
 * Shows the ways to add a project: a new one, a clone and an existing folder. Larger windows start
 * from `chooseToAddProject`, while the phone stop presses its way through the menus and is the
 * only one that goes on to create the project.
 */
import type { TourStops } from '../harness/walkStop.ts'
import { chooseToAddProject, installSignedInGh } from '../steps/projects.ts'

export const stops: TourStops = {
  'new-project': {
    on: ['desktop'],
    // Ends with the name filled in and doesn't press Create, so no project comes of it.
    async reach(app) {
      await chooseToAddProject(app, 'New project')
      await app.page.getByRole('textbox', { name: 'Project name' }).fill('lighthouse')
    },
  },
  clone: {
    on: ['desktop'],
    prepare: installSignedInGh,
    async reach(app) {
      await chooseToAddProject(app, 'Clone a repository')
      await app.press(app.page.getByText('robin/tides'))
    },
  },
  'on-a-phone': {
    on: ['phone'],
    async reach({ page, press }) {
      await press(page.getByRole('button', { name: 'More', exact: true }))
      await press(page.getByRole('button', { name: 'Projects', exact: true }))
      await press(page.getByRole('button', { name: 'Add a project' }))
      await press(page.getByRole('button', { name: 'New project' }))
      await press(page.getByRole('button', { name: /^Parent folder Choose/ }))
      // Waits until the folder's content is listed. Otherwise the next press could accept a folder
      // that hasn't loaded yet.
      await page.getByRole('button', { name: 'code', exact: true }).waitFor()
      await press(page.getByRole('button', { name: 'Use this folder' }))
      await page.getByRole('textbox', { name: 'Project name' }).fill('lighthouse')
      await press(page.getByRole('button', { name: 'Create' }))
      // The name that was typed in comes back as a button, which shows that the project was
      // created.
      await page.getByRole('button', { name: /^lighthouse/ }).waitFor()
    },
  },
  'folder-on-a-host': {
    on: ['browser'],
    async reach(app) {
      await chooseToAddProject(app, 'Add folder')
      // `exact` keeps "code" from matching longer names. Finding 'handbook' afterwards shows that
      // the folder was opened.
      await app.press(app.page.getByRole('dialog').getByText('code', { exact: true }))
      await app.page.getByRole('dialog').getByText('handbook').waitFor()
    },
  },
}
