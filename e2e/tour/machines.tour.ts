/*
 * Opens the screens for hosts and remote access, mostly through `openHosts`, and leaves the
 * desktop's case to `letDevicesIn`.
 */
import { hostname } from 'node:os'
import type { TourStops } from '../harness/walkStop.ts'
import { letDevicesIn, openHosts } from '../steps/remoteAccess.ts'

export const stops: TourStops = {
  hosts: {
    on: ['browser', 'phone'],
    reach: (app) => openHosts(app),
  },
  'host-details': {
    on: ['browser', 'phone'],
    async reach(app) {
      await openHosts(app)
      // The host goes by the name of the machine that runs the tour, so no name is fixed here.
      // `last()` picks one button if several carry it.
      await app.press(app.page.getByRole('button', { name: hostname() }).last())
      await app.page.getByRole('dialog').getByText('Connection', { exact: true }).waitFor()
    },
  },
  'pair-a-host': {
    on: ['phone'],
    async reach(app) {
      await openHosts(app)
      await app.press(app.page.getByRole('button', { name: 'Pair a host' }))
      await app.page.getByLabel('Credential').waitFor()
    },
  },
  'remote-access': {
    on: ['desktop'],
    reach: (app) => letDevicesIn(app),
  },
}
