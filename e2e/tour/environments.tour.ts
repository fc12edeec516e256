import type { App } from '../harness/withApp.ts'
import type { TourStops } from '../harness/walkStop.ts'
import { openThreadTool } from '../steps/files.ts'
import { pairWithHost } from '../steps/hosts.ts'
import { openSettingsPage } from '../steps/remoteAccess.ts'
import { threadRow } from '../steps/sidebar.ts'

async function openPorts(app: App): Promise<void> {
  const { page, press, windowKind } = app
  if (windowKind === 'phone') {
    await press(page.getByRole('button', { name: 'More' }).first())
    await press(page.getByRole('button', { name: 'Ports' }))
  } else {
    await app.openThread(app.world.threads.finished)
    await openThreadTool(app, 'Files')
    await press(page.getByRole('button', { name: 'Ports', exact: true }))
  }
}

export const stops: TourStops = {
  ports: {
    async reach(app) {
      await openPorts(app)
      const text =
        app.windowKind === 'desktop'
          ? 'Programs on this machine that accept connections.'
          : 'Found on the host'
      await app.page.getByText(text).waitFor()
    },
  },
  'move-thread': {
    alone: true,
    on: ['browser'],
    async reach(app) {
      const other = await app.startOtherHost()
      await pairWithHost(app, await other.pairingLink())
      await app.openContextMenu(threadRow(app, app.world.threads.starred))
      await app.press(app.page.getByRole('menuitem', { name: 'Move to another machine' }))
      await app.page.getByText('With uncommitted changes').waitFor()
    },
  },
  'ssh-machine': {
    on: ['desktop'],
    async reach(app) {
      await openSettingsPage(app, 'Hosts')
      await app.press(app.page.getByRole('button', { name: 'SSH' }))
      await app.press(app.page.getByRole('button', { name: 'Identity file' }))
      await app.page.getByLabel('Path of the identity file').waitFor()
    },
  },
  'managed-environments': {
    on: ['desktop'],
    async seed({ client }) {
      for (const label of ['Build farm', 'Cellar']) {
        await client.post('/api/environments', { label, target: 'robin@farm.local', port: null })
      }
    },
    async reach(app) {
      await openSettingsPage(app, 'Remote access')
      await app.press(app.page.getByText('Build farm'))
      await app.page.getByRole('button', { name: 'Check fingerprint' }).waitFor()
    },
  },
}
