import { create } from 'zustand'

export interface AppUpdateProgress {
  phase: 'idle' | 'checking' | 'downloading' | 'downloaded' | 'error'
  /** The app version of the current or last download. */
  version: string | null
  downloadPercent: number
  errorMessage: string | null
  downloadTransferred: number | null
  downloadTotal: number | null
  downloadBytesPerSecond: number | null
}

export interface AppUpdateProgressStore extends AppUpdateProgress {
  setChecking: () => void
  beginUpdateDownload: (version: string) => void
  setNotAvailable: () => void
  /** If `progress` is missing, the last known size and speed of the download are kept. */
  setDownloading: (
    percent: number,
    progress?: { transferred: number; total: number; bytesPerSecond: number },
  ) => void
  setDownloaded: (version: string) => void
  setError: (message: string) => void
}

const idle: AppUpdateProgress = {
  phase: 'idle',
  version: null,
  downloadPercent: 0,
  errorMessage: null,
  downloadTransferred: null,
  downloadTotal: null,
  downloadBytesPerSecond: null,
}

/** The progress of an app update by the desktop shell. */
export const useAppUpdateProgressStore = create<AppUpdateProgressStore>()((set) => ({
  ...idle,
  setChecking: () => set({ ...idle, phase: 'checking' }),
  beginUpdateDownload: (version) => set({ ...idle, phase: 'downloading', version }),
  setNotAvailable: () => set(idle),
  setDownloading: (downloadPercent, progress) =>
    set({
      phase: 'downloading',
      downloadPercent,
      ...(progress && {
        downloadTransferred: progress.transferred,
        downloadTotal: progress.total,
        downloadBytesPerSecond: progress.bytesPerSecond,
      }),
    }),
  setDownloaded: (version) => set({ ...idle, phase: 'downloaded', version, downloadPercent: 100 }),
  setError: (errorMessage) => set({ ...idle, phase: 'error', errorMessage }),
}))
