import { create } from 'zustand'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { openDialogs } from '../../frame/controls/closedByBack.ts'
import { callHost } from '../../runtime/bridge.ts'

type AskedFolder = { start: string; answer: (path: string | undefined) => void }

/** The start folder and the callback of the app's own folder picker, while it is open. */
export const useAskedFolder = create<{ asked: AskedFolder | null }>(() => ({ asked: null }))

/** Lets the user select a folder on this computer. Opens the app's own dialog if the system has none. */
export async function pickFolder(start?: string | Promise<string | undefined>): Promise<string | undefined> {
  // Keep other dialogs from opening behind the system's dialog, such as the list of found agents at the first
  // start.
  const release = openDialogs.hold()
  try {
    return await askForFolder(await start)
  } finally {
    release()
  }
}

async function askForFolder(start: string | undefined): Promise<string | undefined> {
  try {
    return (await callHost('pickFolder', start)) ?? undefined
  } catch (error) {
    if (!isRecord(error) || error.code !== 'no_folder_dialog') throw error
  }
  // Check the remembered folder, because it may no longer exist.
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
