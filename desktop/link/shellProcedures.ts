/*
 * Implements the procedures that act on windows, system dialogs or the desktop's shortcuts. Each
 * row gets the payload and the shell, and takes the parts of the shell that it needs. Some rows
 * extend the host's procedure of the same name: they call it through `host.procedures` and add the
 * step that needs a window or a shortcut. Where a row changes both a window and the host's state,
 * the awaited order decides what remains if a step fails.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { resolveProjectEntry, resolveProjectPath } from '../../host/files/projectPath.ts'
import type {
  ProcedureName,
  ProcedurePayload,
  ProcedureResult,
} from '../../renderer/contracts/procedures/catalogue.ts'
import type { StoredKeybindings } from '../../renderer/contracts/procedures/groups/desktop.ts'
import type { BrowserTab } from '../../renderer/contracts/records/hosts/browser.ts'
import { keepPdf } from '../../host/browser/keepPdf.ts'
import { probeCertificate } from '../httpBridge/pinnedAgent.ts'
import type { Shell } from '../shell.ts'
import { openLink } from './openLink.ts'

/**
 * Ties the payload and result of each row to its name in the catalogue. Rows are optional, so the
 * compiler doesn't notice a missing one; `procedureRows.test.ts` does.
 */
type Rows = {
  [Name in ProcedureName]?: (
    payload: ProcedurePayload<Name>,
    shell: Shell,
  ) => ProcedureResult<Name> | Promise<ProcedureResult<Name>>
}

const NOT_INSTALLED = { installed: false, signed: false }
/**
 * Refuses with a value instead of an error, so the caller's promise resolves and `ok` has to be
 * checked.
 */
const unsupported = () => ({ ok: false, status: NOT_INSTALLED, error: 'unsupported_platform' })

/**
 * Procedures that need a window or the desktop. Pages handle some more themselves (see
 * `windowProcedures.ts`), and the host all others.
 */
export const shellProcedures: Rows = {
  // If the windows show a host in another process, this process's address and pairing link would
  // lead to the wrong host, so the answer is null.
  getManagedLoopbackBootstrap: (_, { host, attachInfo }) =>
    attachInfo ? null : { endpoint: host.address, pairingUrl: host.pairingLink({ isWindow: true }) },
  probeTlsCertificateFingerprint: ({ url }) => probeCertificate(url),

  pickFolder: (start, { system }) => system.pickFolder(start),
  openExternal: (address, shell) => openLink(address, shell),
  // Unlike `openExternal`, this ignores the user's setting for links, so a web page never ends up
  // in the browser panel.
  openExternalNative: (address, { system }) => system.openExternal(address),
  openMicrophoneSettings: (_, { system }) => system.openMicrophoneSettings(),
  // An empty path stands for the project's folder itself, which is opened. A path such as
  // `src/a.ts` is revealed instead.
  revealProjectEntry: async ({ projectLocation, path }, { system }) =>
    path === ''
      ? system.openFolder(await resolveProjectPath(projectLocation, path))
      : system.reveal(await resolveProjectEntry(projectLocation, path)),
  async openPluginsFolder(_, { system, dataDir }) {
    const folder = join(dataDir, 'plugins')
    // With `recursive`, an existing folder is no error, so this works on the first call and on
    // later ones.
    await mkdir(folder, { recursive: true })
    await system.openFolder(folder)
  },

  focusWindow: (_, { windows }) => windows().main.focus(),
  relaunchApp: (_, shell) => shell.relaunch(),
  showNotification: (notification, { windows }) =>
    (windows().find('thread', notification.threadId) ?? windows().main).deliver(
      'showNotification',
      notification,
    ),
  // Tell both windows, because the main window may have shown the notification before the thread
  // got its own window. A page that has no notification for this thread ignores the message.
  withdrawNotification({ threadId }, { windows }) {
    windows().find('thread', threadId)?.deliver('withdrawNotification', threadId)
    windows().main.deliver('withdrawNotification', threadId)
  },

  async browserCreateTab(request, { host, windows }) {
    const opened = host.procedures.call('browserCreateTab', request)
    // If the browser panel has a window of its own, bring that to the front.
    const [tab] = await Promise.all([opened, request.reveal && windows().find('browser')?.focus()])
    return tab as BrowserTab
  },
  // The state changes only once the window is there. If showing it fails, the panel isn't marked
  // as extracted.
  async browserExtractToWindow(_, { host, windows }) {
    await windows().show('browser')
    host.context.browser.setExtracted(true)
  },
  // The reverse order of steps: the separate window is gone before the panel counts as part of the
  // main window again. Without a separate window, the first step does nothing.
  async browserInjectToMain(_, { host, windows }) {
    await windows().find('browser')?.close()
    host.context.browser.setExtracted(false)
    await windows().main.focus()
  },
  browserToggleDevTools: ({ tabId }, { developerTools }) => developerTools.toggle(tabId),
  async browserPrint({ tabId }, { host, system }) {
    await system.openFile(await host.context.browser.savePdf(tabId))
    return { ok: true }
  },
  async browserPreviewClientPdf({ data }, { dataDir, system }) {
    await system.openFile(await keepPdf(dataDir, data))
  },
  async browserDownloadAction({ id, action }, { host, system }) {
    const { downloads } = host.context.browser
    switch (action) {
      case 'open':
        return system.openFile(downloads.pathOf(id))
      case 'show-in-folder':
        return system.reveal(downloads.pathOf(id))
      case 'cancel':
        return downloads.cancel(id)
      case 'remove':
        return downloads.remove(id)
      case 'pause':
        return downloads.pause(id)
      case 'resume':
        return downloads.resume(id)
    }
  },

  // Try the bindings first: if that rejects, the host saves nothing. Afterwards, use the file that
  // the host returns and not the one that was passed in, so that the active shortcuts match the
  // stored ones.
  async setKeybindings(file, { host, quickComposer }) {
    await quickComposer.tryBindings(file)
    const stored = (await host.procedures.call('setKeybindings', file)) as StoredKeybindings
    quickComposer.useBindings(stored.file)
    return stored
  },
  setGlobalShortcutsSuspended: ({ suspended }, { quickComposer }) => quickComposer.suspendChords(suspended),

  // Agents can't use a locked computer. The system only allows that with a signed helper program, which we
  // don't have.
  getLockedComputerUseStatus: () => NOT_INSTALLED,
  installLockedComputerUse: unsupported,
  uninstallLockedComputerUse: unsupported,
}
