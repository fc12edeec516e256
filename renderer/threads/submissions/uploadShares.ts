import { create } from 'zustand'

/** Upload progress between 0 and 1, keyed by the file's path in this browser. */
export const useUploadShares = create<Readonly<Record<string, number>>>()(() => ({}))

/** Don't show the progress of uploads that finish quickly. */
const SHOWN_AFTER_MS = 1500

/** Runs an upload and shows its progress. */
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
