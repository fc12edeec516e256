import { useCallback, useState } from 'react'
import type { HostDirectoryListing } from '../../contracts/records/projects/projectFile.ts'
import { HOST_TOP_LEVEL_PATH } from '../../contracts/wire/limits.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { browseHostDirectory } from '../../remote/servers/serverActions.ts'

export type FolderBrowser = {
  /** The last that arrived: it stays while the next is on its way, and when that fails. */
  listing: HostDirectoryListing | undefined
  isLoading: boolean
  error: string | undefined
  /** None at the top level, which is no folder. */
  choosablePath: string | undefined
  /** An empty path is the home folder. */
  open: (path: string) => void
  retry: () => void
}

/** Walks through the folders of a paired machine. */
export function useFolderBrowser(connectionKey: string, initialPath = ''): FolderBrowser {
  const [request, setRequest] = useState({ path: initialPath })
  const loaded = useLoaded(
    useCallback(() => browseHostDirectory(connectionKey, request.path), [connectionKey, request]),
  )
  const [listing, setListing] = useState<HostDirectoryListing>()
  if (loaded.value && loaded.value !== listing) setListing(loaded.value)
  return {
    listing,
    isLoading: loaded.status === 'loading',
    error: loaded.status === 'failed' ? translateErrorMessage(loaded.error) : undefined,
    choosablePath: listing?.path === HOST_TOP_LEVEL_PATH ? undefined : listing?.path,
    open: (path) => setRequest({ path }),
    retry: () => setRequest({ ...request }),
  }
}
