import type { HostContext } from '../../host/hostContext.ts'
import { OUTCOME_WORDS } from '../../host/threads/announceOutcomes.ts'
import { type ThreadNotice, ThreadNoticeSchema } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import { isTurnActiveStatus, type ThreadStatus } from '../../renderer/contracts/records/threads/thread.ts'
import { shouldNotify } from '../../renderer/contracts/settings/shouldNotify.ts'
import { openSessionBus } from './sessionBus.ts'

type Options = {
  host: Pick<HostContext, 'events' | 'signals' | 'catalog' | 'settings'>
  hasWindow(): boolean
  open(threadId: string): void
}

/** The name of the notification service on Linux desktops. */
const SERVICE = 'org.freedesktop.Notifications'
const PATH = '/org/freedesktop/Notifications'
const NOWHERE = { isWindowFocused: false, isThreadShown: false }

/**
 * Shows notifications while there is no window, since windows do this themselves. Agents continue after the
 * last window has closed, and schedules may start them right after the computer has started. Their questions
 * would otherwise go unnoticed. Returns a function that stops this.
 */
export async function notifyWithoutWindow({ host, hasWindow, open }: Options): Promise<() => void> {
  const bus = await openSessionBus()
  if (!bus) return () => undefined
  /** The visible notifications by thread id, each with the id that the desktop has given it. */
  const shown = new Map<string, { id: number; outcome: ThreadNotice['outcome'] }>()
  for (const event of ['error', 'end'] as const) bus.connection.on(event, () => shown.clear())

  function ask(member: string, signature: string, body: unknown[], take?: (answer: unknown) => void): void {
    const message = { destination: SERVICE, path: PATH, interface: SERVICE, member, signature, body }
    // Ignore errors: without a notification service, the user still sees the dot on the tray icon.
    bus!.invoke(message, (error, answer) => (error ? undefined : take?.(answer)))
  }

  function show(notice: ThreadNotice): void {
    const { threadId, projectId, title, outcome } = notice
    const { notificationSound } = host.settings.read()
    const project = host.catalog.project(projectId)?.name
    const text = [OUTCOME_WORDS[outcome], project].filter(Boolean).join(' · ')
    const hints = notificationSound ? [] : [['suppress-sound', ['b', true]]]
    const replaced = shown.get(threadId)?.id ?? 0
    const body = ['Quorvane', replaced, '', title, escapeMarkup(text), ['default', 'Open'], hints, -1]
    ask('Notify', 'susssasa{sv}i', body, (id) => shown.set(threadId, { id: Number(id), outcome }))
  }

  bus.signals.on(bus.mangle(PATH, SERVICE, 'ActionInvoked'), ([pressed]) => {
    const [threadId] = [...shown].find(([, { id }]) => id === pressed) ?? []
    if (threadId) open(threadId)
  })
  bus.addMatch(`type='signal',interface='${SERVICE}',member='ActionInvoked'`, () => undefined)
  /**
   * Closes a thread's notification when the user has handled it elsewhere, as on a phone. If the agent has
   * asked a question, the notification stays until that is answered, even if the user has read it.
   */
  function withdraw(threadId: string, status: ThreadStatus | undefined): void {
    const told = shown.get(threadId)
    if (!told || (told.outcome === status && isTurnActiveStatus(status))) return
    shown.delete(threadId)
    ask('CloseNotification', 'u', [told.id])
  }

  const stopReading = host.signals.onThreadSeen((id) => withdraw(id, host.catalog.thread(id)?.status))
  const stop = host.events.subscribe(({ event }) => {
    if (event.type === 'thread-state') {
      if (isTurnActiveStatus(event.status)) withdraw(event.threadId, event.status)
    } else if (event.type === 'remote-user-notification' && !hasWindow()) {
      const { data: notice } = ThreadNoticeSchema.safeParse(event)
      if (notice && shouldNotify(notice, host.settings.read(), NOWHERE)) show(notice)
    }
  })
  return () => {
    stop()
    stopReading()
    bus.connection.end()
  }
}

/** Escapes a notification's text, because desktops interpret simple HTML in it. */
const escapeMarkup = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
