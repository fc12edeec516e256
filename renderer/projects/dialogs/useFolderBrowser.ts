import { useState } from 'react'
import type { HostDirectoryListing } from '../../contracts/records/projects/projectFile.ts'
import { HOST_TOP_LEVEL_PATH } from '../../contracts/wire/limits.ts'
import { isNotFoundError } from '../../files/tree/isNotFoundError.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { browseHostDirectory } from '../../remote/servers/serverActions.ts'
import { callHost } from '../../runtime/bridge.ts'

export type FolderBrowser = {
  /** The last loaded folder. It stays while the next one is loading, and if that fails. */
  listing: HostDirectoryListing | undefined
  isLoading: boolean
  error: string | undefined
  /**
   * The folder that the user can choose now: the last opened one, even if it is still loading. Undefined at
   * the top level, which lists drives or distributions and isn't a folder.
   */
  choosablePath: string | undefined
  /** Opens a folder. An empty path opens the home folder. */
  open: (path: string) => void
  retry: () => void
}

/** Browses the folders of a paired machine or of this one. */
export function useFolderBrowser(connectionKey: string | undefined, initialPath = ''): FolderBrowser {
  const [path, setPath] = useState(initialPath)
  const list = (folder: string) =>
    connectionKey
      ? browseHostDirectory(connectionKey, folder)
      : callHost('browseHostDirectory', { path: folder })
  const browse = () => (path === initialPath ? listNearest(path, list) : list(path))
  const {
    value: listing,
    error,
    isLoading,
    reload,
  } = useLoaded([connectionKey, path], browse, { keepsFormer: true })
  const openedPath = (isLoading && path) || listing?.path
  return {
    listing,
    isLoading,
    error: error === undefined || isLoading ? undefined : translateErrorMessage(error),
    choosablePath: openedPath === HOST_TOP_LEVEL_PATH ? undefined : openedPath,
    open: (next) => (next === path ? void reload() : setPath(next)),
    retry: () => void reload(),
  }
}

/**
 * Lists a folder, or its nearest existing parent. If a project's folder was moved, the user will probably
 * find it near the old location.
 */
async function listNearest(
  path: string,
  list: (folder: string) => Promise<HostDirectoryListing>,
): Promise<HostDirectoryListing> {
  try {
    return await list(path)
  } catch (error) {
    const parent = path.replace(/[^\\/]+[\\/]*$/, '')
    if (parent === path || !isNotFoundError(error)) throw error
    return listNearest(parent, list)
  }
}
