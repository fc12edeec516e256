import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { isRemoteHttpWebsocketTransport } from '../clientRuntime.ts'
import { ports, type BrowserFiles } from '../ports.ts'

/**
 * Functions for working with files on the machine of a project or thread. If a function is undefined, use the
 * one of the host bridge.
 */
export interface HostFileAccess {
  pickFiles?: BrowserFiles['pickFiles']
  importFiles?: BrowserFiles['importFiles']
  /** Resolves with the path of the saved image. */
  saveClipboardImage?: (image: { data: Uint8Array<ArrayBuffer>; extension: string }) => Promise<string>
  canShowProjectEntryInExplorer?: boolean
}

export function resolveHostFileAccess(record: Project | Thread): HostFileAccess {
  const host = ports.hostAdapterOfRecord(record)
  const isOnThisMachine = !host || host.runsOnThisMachine || !host.connectionKey
  if (isOnThisMachine && !isRemoteHttpWebsocketTransport()) return {}
  const files = ports.browserFiles
  if (!files) return {}
  return {
    pickFiles: files.pickFiles,
    importFiles: files.importFiles,
    canShowProjectEntryInExplorer: false,
    async saveClipboardImage({ data, extension }) {
      const blob = new Blob([data], { type: `image/${extension}` })
      const asset = files.stageClientDraftAsset(blob, `clipboard.${extension}`)
      try {
        await asset.saved
      } catch (error) {
        throw files.clientDraftPersistenceError(error)
      }
      return asset.path
    },
  }
}
