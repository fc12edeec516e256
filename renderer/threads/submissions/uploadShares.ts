import { create } from 'zustand'

/** How much of a file has reached its host, between 0 and 1, by the path that it has in this browser. */
export const useUploadShares = create<Readonly<Record<string, number>>>()(() => ({}))

/** Nobody needs to read of an upload that is over in a moment. */
const SHOWN_AFTER_MS = 1500

/** Runs an upload, and shows how far it is. */
export async function withShownProgress<Result>(
  path: string,
  upload: (onProgress: (share: number) => void) => Promise<Result>,
): Promise<Result> {
  const startedAt = Date.now()
  try {
    return await upload((share) => {
      if (Date.now() - startedAt > SHOWN_AFTER_MS) useUploadShares.setState({ [path]: share })
    })
  } finally {
    useUploadShares.setState(({ [path]: _done, ...others }) => others, true)
  }
}
