import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { resolveProjectEntry, resolveProjectPath } from '../../host/files/projectPath.ts'
import type {
  ProcedureName,
  ProcedurePayload,
  ProcedureResult,
} from '../../renderer/contracts/procedures/catalogue.ts'
import type { StoredKeybindings } from '../../renderer/contracts/procedures/groups/desktop.ts'
import { probeCertificate } from '../httpBridge/pinnedAgent.ts'
import type { Shell } from '../shell.ts'

type Rows = {
  [Name in ProcedureName]?: (
    payload: ProcedurePayload<Name>,
    shell: Shell,
  ) => ProcedureResult<Name> | Promise<ProcedureResult<Name>>
}

const NOT_INSTALLED = { installed: false, signed: false }
const unsupported = () => ({ ok: false, status: NOT_INSTALLED, error: 'unsupported_platform' })

/** Procedures that need a window or the desktop around it. Whatever doesn't is a row of the host. */
export const shellProcedures: Rows = {
  getManagedLoopbackBootstrap: (_, { host, attachInfo }) =>
    attachInfo ? null : { endpoint: host.address, pairingUrl: host.pairingLink() },
  probeTlsCertificateFingerprint: ({ url }) => probeCertificate(url),

  pickFolder: (start, { system }) => system.pickFolder(start),
  openExternal: (address, { system }) => system.openExternal(address),
  openExternalNative: (address, { system }) => system.openExternal(address),
  openMicrophoneSettings: (_, { system }) => system.openMicrophoneSettings(),
  revealProjectEntry: async ({ projectLocation, path }, { system }) =>
    path === ''
      ? system.openFolder(await resolveProjectPath(projectLocation, path))
      : system.reveal(await resolveProjectEntry(projectLocation, path)),
  async openPluginsFolder(_, { system, dataDir }) {
    const folder = join(dataDir, 'plugins')
    await mkdir(folder, { recursive: true })
    await system.openFolder(folder)
  },

  focusWindow: (_, { windows }) => windows().main.focus(),
  relaunchApp: (_, shell) => shell.relaunch(),
  showNotification: (notification, { windows }) => windows().main.deliver('showNotification', notification),

  async setKeybindings(file, { host, quickComposer }) {
    const stored = (await host.procedures.call('setKeybindings', file)) as StoredKeybindings
    quickComposer.useBindings(stored.file)
    return stored
  },
  setGlobalShortcutsSuspended: ({ suspended }, { quickComposer }) => quickComposer.suspendChords(suspended),

  // That helper has to be a signed part of the system.
  getLockedComputerUseStatus: () => NOT_INSTALLED,
  installLockedComputerUse: unsupported,
  uninstallLockedComputerUse: unsupported,
}
