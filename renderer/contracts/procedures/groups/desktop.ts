import * as z from 'zod'
import { bytes, count, flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'
import { ManagedLoopbackBootstrapSchema } from '../../records/hosts/attach.ts'
import { GitSummarySchema } from '../../records/git/gitStatus.ts'
import { type KeybindingsFile, KeybindingsFileSchema } from '../../settings/keybindings.ts'
import { type ProjectLocation, ProjectLocationSchema } from '../../records/projects/location.ts'
import type { RemoteAccessPairingInfo, TailscaleStatus } from '../../records/hosts/remoteAccess.ts'
import { defineProcedureGroup, unchecked } from '../define.ts'
import { reads } from '../remoteRoute.ts'

const inProject = lazy(() => z.object({ projectLocation: ProjectLocationSchema }))
/** Restricted, because it becomes part of a file name. */
const fileExtension = lazy(() => z.string().regex(/^[a-z0-9]{1,16}$/i))
const localFile = () => z.object({ url: nonEmpty })
const switchedOn = () => z.object({ enabled: flag })

const FilePickerOptionsSchema = lazy(() =>
  z.object({
    title: text.optional(),
    defaultPath: text.optional(),
    filters: z.array(z.object({ name: text, extensions: z.array(text) })).optional(),
    /**
     * The thread to which the files will be attached. A client on another machine needs this, because it
     * uploads the files to that thread.
     */
    attachmentThreadId: nonEmpty.optional(),
  }),
)
export type FilePickerOptions = z.infer<typeof FilePickerOptionsSchema>

const PairingRoleSchema = lazy(() => z.object({ preset: z.enum(['operator', 'viewer']).optional() }))

export type LocalListeningPort = {
  port: number
  address: string
  pid?: number
  /** Distinguishes the process from a later one with the same id. */
  processStartedAt?: string
  processName?: string
  url?: string
  canClose: boolean
}

export type StoredKeybindings = { path: string; file: KeybindingsFile }

/** The state of the helper program that lets agents use the computer while its screen is locked. */
export type LockedComputerUseStatus = {
  installed: boolean
  signed: boolean
  paused?: boolean
  needsRepair?: boolean
}
export type LockedComputerUseOutcome = {
  ok: boolean
  status: LockedComputerUseStatus
  /** Why the call failed, such as `cancelled` or `unsigned_build`. */
  error?: string
}

const address = (url: string) => url

/** The desktop shell's services for its window: dialogs, files, the machine, access from other devices. */
export const desktopProcedures = defineProcedureGroup('main-local', {
  pickFolder: {
    args: (defaultFolder?: string) => defaultFolder || undefined,
    payload: () => text.optional(),
    result: unchecked<string | null | undefined>(),
  },
  pickFiles: {
    args: (options: FilePickerOptions) => options,
    payload: FilePickerOptionsSchema,
    result: unchecked<string[] | null | undefined>(),
  },
  createProjectDirectory: {
    payload: () => z.object({ parent: nonEmpty, name: nonEmpty, kind: z.enum(['posix', 'windows', 'wsl']) }),
    result: unchecked<{ path: string }>(),
  },
  detectProjectIcon: { payload: inProject, result: () => text.nullable() },
  listProjectIconFiles: { payload: inProject, result: () => z.array(text) },

  /** `saveClipboardImage` and `saveHandoffContext` return the path under which an agent finds the file. */
  saveClipboardImage: {
    payload: () => z.object({ threadId: nonEmpty, extension: fileExtension, data: bytes }),
    result: unchecked<string>(),
  },
  saveHandoffContext: {
    payload: () => z.object({ threadId: nonEmpty, content: text }),
    result: unchecked<string>(),
  },
  saveImageFile: { payload: () => z.object({ data: bytes, suggestedName: nonEmpty }) },
  copyImageToClipboard: { payload: () => z.object({ data: bytes }), result: unchecked<boolean>() },
  readLocalImageFile: { payload: localFile, result: unchecked<Uint8Array>() },
  readClientDraftFile: { payload: localFile, result: unchecked<Uint8Array>() },

  openExternal: { args: address, payload: nonEmpty },
  /** Opens the system's browser, even if the shell could show the page itself. */
  openExternalNative: { args: address, payload: nonEmpty },
  resolveLinkMetadata: {
    transport: 'supervisor',
    payload: () => z.object({ url: textUnits(1, 2048) }),
    result: () => z.object({ title: text.nullable(), description: text.nullable() }),
    remote: reads('desktop'),
  },
  /** Loads an image from another site, which the page itself isn't allowed to do. */
  fetchImage: {
    transport: 'supervisor',
    payload: () =>
      z.object({
        url: textUnits(1, 8192),
        /** Set once the user has agreed to load the image from the host's own network. */
        isOwnNetwork: flag.optional(),
      }),
    result: () => z.object({ dataUrl: text }),
    remote: reads('desktop'),
  },

  focusWindow: {},
  relaunchApp: {},
  openMicrophoneSettings: {},
  showNotification: {
    payload: () =>
      z.object({
        title: text,
        body: text.optional(),
        threadId: nonEmpty.optional(),
        silent: flag.optional(),
      }),
  },
  /** Removes a thread's notification, because the user has seen or answered the thread. */
  withdrawNotification: { payload: () => z.object({ threadId: nonEmpty }) },
  getKeybindings: { result: unchecked<StoredKeybindings>() },
  setKeybindings: { payload: KeybindingsFileSchema, result: unchecked<StoredKeybindings>() },
  /** Disables the global shortcuts while the user records a new one. */
  setGlobalShortcutsSuspended: { payload: () => z.object({ suspended: flag }) },

  getHomeScopeLocation: { result: unchecked<ProjectLocation>() },
  listWslDistros: { transport: 'supervisor', result: unchecked<string[]>() },
  /** `machineName` says whose ports these are, because the window may show threads of other machines. */
  listLocalPorts: { result: unchecked<{ ports: LocalListeningPort[]; machineName: string }>() },
  closeLocalPort: {
    payload: () =>
      z.object({ port: z.int().min(1).max(65_535), address: nonEmpty, pid: count, processStartedAt: text }),
    result: unchecked<{ closed: boolean }>(),
  },
  getLockedComputerUseStatus: { result: unchecked<LockedComputerUseStatus>() },
  installLockedComputerUse: { result: unchecked<LockedComputerUseOutcome>() },
  uninstallLockedComputerUse: { result: unchecked<LockedComputerUseOutcome>() },

  getRemoteAccessPairing: { result: unchecked<RemoteAccessPairingInfo>() },
  refreshRemoteAccessPairing: {
    args: (role?: z.input<typeof PairingRoleSchema> | null) => role ?? {},
    payload: PairingRoleSchema,
    result: unchecked<RemoteAccessPairingInfo>(),
  },
  setRemoteAccessEnabled: { payload: switchedOn, result: unchecked<RemoteAccessPairingInfo>() },
  setRemoteAccessLanEnabled: { payload: switchedOn, result: unchecked<RemoteAccessPairingInfo>() },
  setRemoteAccessTailscaleHttps: { payload: switchedOn, result: unchecked<RemoteAccessPairingInfo>() },
  /** An empty URL clears the setting. */
  setRemoteAccessAdvertisedUrl: {
    payload: () => z.object({ url: text }),
    result: unchecked<RemoteAccessPairingInfo>(),
  },
  revokeRemoteAccessSession: {
    payload: () => z.object({ sessionId: nonEmpty }),
    result: unchecked<{ revoked: boolean }>(),
  },
  getRemoteAccessTailscaleStatus: { result: unchecked<TailscaleStatus>() },
  startTailscale: { result: unchecked<{ ok: boolean; message?: string }>() },
  /**
   * Returns the address and pairing link of the host that the shell runs itself. Null if the shell is
   * attached to another host instead.
   */
  getManagedLoopbackBootstrap: { result: () => ManagedLoopbackBootstrapSchema.nullable() },
  probeTlsCertificateFingerprint: {
    payload: () => z.object({ url: nonEmpty }),
    result: () => text.nullable(),
  },
  /** Publishes the git state of this desktop's threads, by thread id, for paired clients to show. */
  publishRemoteGitSummaries: {
    payload: () => z.object({ summaries: z.record(nonEmpty, GitSummarySchema) }),
  },
})
