import { create } from 'zustand'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { callHost } from '../../runtime/bridge.ts'

type AskedFolder = { start: string; answer: (path: string | undefined) => void }

/** Shown by `AskedFolderPicker`. */
export const useAskedFolder = create<{ asked: AskedFolder | null }>(() => ({ asked: null }))

/** Asks for a folder of this computer. Quorvane's own dialog opens where the system has none. */
export async function pickFolder(start?: string): Promise<string | undefined> {
  try {
    return (await callHost('pickFolder', start)) ?? undefined
  } catch (error) {
    if (!isRecord(error) || error.code !== 'no_folder_dialog') throw error
  }
  // What was remembered may be gone by now.
  const exists = start && (await callHost('browseHostDirectory', { path: start }).catch(() => undefined))
  useAskedFolder.getState().asked?.answer(undefined)
  return new Promise((resolve) => {
    const answer = (path: string | undefined) => {
      useAskedFolder.setState({ asked: null })
      resolve(path)
    }
    useAskedFolder.setState({ asked: { start: exists ? start : '', answer } })
  })
}
