import type { Stops } from '../harness/walkStop.ts'
import { chooseToAddProject, installSignedInGh } from '../steps/projects.ts'

export const stops: Stops = {
  'new-project': {
    on: ['desktop'],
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
  'folder-on-a-host': {
    on: ['browser'],
    async reach(app) {
      await chooseToAddProject(app, 'Add folder')
      await app.press(app.page.getByRole('dialog').getByText('code', { exact: true }))
      await app.page.getByRole('dialog').getByText('handbook').waitFor()
    },
  },
}
