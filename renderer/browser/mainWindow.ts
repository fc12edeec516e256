import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import { t } from '../frame/text/t.ts'
import { readBridge } from '../runtime/bridge.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'
import { deliverPick, type PickNotice } from './picker/deliverPick.ts'
import { type BrowserPickTarget, currentPickTargets } from './picker/pickTargets.ts'
import type { BrowserPickCapture } from './tabs/useBrowserTabsStore.ts'

/*
 * The browser's separate window shows neither threads nor the settings, so it runs these tasks in the main
 * window.
 */

const tasks = {
  pickTargets: async (): Promise<BrowserPickTarget[]> => currentPickTargets(),
  deliverPick: (
    capture: BrowserPickCapture,
    threadId: string,
    route: 'composer' | 'terminal',
  ): Promise<PickNotice> => deliverPick(capture, threadId, route),
  async openSettings(): Promise<void> {
    const panels = usePanelStore.getState()
    panels.setBrowserOverlayMaximized(false)
    panels.setBrowserOverlayOpen(false)
    panels.openSettingsSection('browser')
  },
}
type Tasks = typeof tasks
type Name = keyof Tasks
type Answer<Task extends Name> = Awaited<ReturnType<Tasks[Task]>>

type Message = { id: string } & ({ task: Name; values: unknown[] } | { answer: unknown })

const CHANNEL = 'quorvane-browser-window-v1'
/**
 * The timeout for an answer from the main window. Long, because that window may be sending the picked element
 * to another machine. If it is reloading, it never answers.
 */
const PATIENCE_MS = 20_000

export const isBrowserWindow = (): boolean => readBridge()?.windowKind === 'browser'

const perform = (task: Name, values: unknown[]) =>
  (tasks[task] as (...given: unknown[]) => Promise<unknown>)(...values)

export function serveBrowserWindow(): () => void {
  const channel = new BroadcastChannel(CHANNEL)
  channel.addEventListener('message', ({ data }: MessageEvent<Message>) => {
    if (!('task' in data)) return
    const { id, task, values } = data
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has no origin
    ignoreFailure(perform(task, values).then((answer) => channel.postMessage({ id, answer })))
  })
  return () => channel.close()
}

/** Runs a task in the main window, or directly if this is the main window. */
export async function inMainWindow<Task extends Name>(
  task: Task,
  ...values: Parameters<Tasks[Task]>
): Promise<Answer<Task>> {
  if (!isBrowserWindow()) return perform(task, values) as Promise<Answer<Task>>
  const channel = new BroadcastChannel(CHANNEL)
  const id = crypto.randomUUID()
  try {
    return await new Promise<Answer<Task>>((resolve, reject) => {
      channel.addEventListener('message', ({ data }: MessageEvent<Message>) => {
        if (data.id === id && 'answer' in data) resolve(data.answer as Answer<Task>)
      })
      setTimeout(() => reject(new Error(t("The main window isn't responding. Try again."))), PATIENCE_MS)
      // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has no origin
      channel.postMessage({ id, task, values })
    })
  } finally {
    channel.close()
  }
}
