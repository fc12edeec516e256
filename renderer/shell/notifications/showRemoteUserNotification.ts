import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { notificationTag } from '../../boot/offline/threadMessage.ts'
import type { ProcedurePayload } from '../../contracts/procedures/catalogue.ts'
import { type ThreadNotice, ThreadNoticeSchema } from '../../contracts/records/hosts/hostEvent.ts'
import { mergeThreadStatusAttention } from '../../contracts/records/threads/mergeThreadStatusAttention.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { shouldNotify } from '../../contracts/settings/shouldNotify.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isRemoteEntityId, parseRemoteEntityId } from '../../runtime/values/remoteIds.ts'
import { detectClientPlatform } from '../../runtime/values/platform.ts'
import { hasDesktopPreload } from '../../runtime/hostObjects.ts'
import { isSideChatThread } from '../../state/app/sideChats.ts'
import { useAppStore } from '../../state/app/store.ts'
import { selectIsThreadShown } from '../../state/selectors/panes.ts'
import { projectsById, threadsById } from '../../state/selectors/records.ts'
import { isReadOutsidePanes } from '../effects/trackReadingOutsidePanes.ts'
import { isPaneInSight } from '../panes/paneInSight.ts'
import { openNotificationTarget } from './openNotificationTarget.ts'
import { OUTCOME_WORDS } from './outcomeWords.ts'
import { isUserInOtherTab } from './userInOtherTab.ts'

/** Shows a system notification when a thread has ended or needs the user, if the settings allow it. */
export function showRemoteUserNotification(message: unknown): void {
  const notice = ThreadNoticeSchema.safeParse(message).data
  if (!notice || isSideChatThread(notice.threadId)) return
  const { threadId } = notice
  const allowed = isRemoteEntityId(threadId, 'thread') ? notice.onPairedDevices : undefined
  if (allowed === 'nothing') return
  const settings = useSharedSettingsStore.getState()
  const isWanted = () =>
    shouldNotify(notice, settings, {
      isWindowFocused: document.hasFocus(),
      isThreadShown:
        isReadOutsidePanes(threadId) ||
        (selectIsThreadShown(useAppStore.getState(), threadId) && isPaneInSight(threadId)),
    })
  if (!isWanted()) return

  // After a short turn, the thread may not be listed here yet. So use the project that the notification
  // names.
  const state = useAppStore.getState()
  const projectId = threadsById(state.threads).get(threadId)?.projectId ?? notice.projectId
  const project = projectsById(state.projects).get(projectId)
  const words = t(OUTCOME_WORDS[notice.outcome])
  const { title, body } =
    allowed === 'outcome'
      ? { title: 'Quorvane', body: words }
      : { title: notice.title, body: [words, project?.name].filter(Boolean).join(' · ') }
  const notification = { title, body, threadId, silent: !settings.notificationSound }
  if (!hasDesktopPreload())
    return ignoreFailure(showInBrowser(notification, isWanted, (close) => onceSettled(notice, close)))
  ignoreFailure(callHost('showNotification', notification))
  onceSettled(notice, () => ignoreFailure(callHost('withdrawNotification', { threadId })))
}

/**
 * How long a thread must stay seen or answered before its notification is closed. If the agent asks again at
 * once, the thread may still look answered for a moment after the new notification has arrived.
 */
const REST_MS = 1000
/**
 * Functions that stop watching a thread, keyed by thread. A thread is watched to close its notification once
 * that is outdated. A new notification for the thread replaces the earlier one, and ends its watch.
 */
const watches = new Map<string, () => void>()

/**
 * Calls `settle` once the thread was seen or answered, here or on another device. Returns a function that
 * stops this.
 */
function onceSettled({ threadId, outcome }: ThreadNotice, settle: () => void): () => void {
  watches.get(threadId)?.()
  const isNews = () => {
    const thread = threadsById(useAppStore.getState().threads).get(threadId)
    return thread && mergeThreadStatusAttention(thread.status, thread.attention) === outcome
  }
  // Whether the thread's row has already shown the status that the notification is about. Until then, the row
  // may be older than the notification, so another status doesn't mean that the user has reacted.
  let wasNews = isNews()
  let timer: ReturnType<typeof setTimeout> | undefined
  const unsubscribe = useAppStore.subscribe(({ threads }, before) => {
    if (threads === before.threads) return
    if (isNews()) {
      wasNews = true
      clearTimeout(timer)
      timer = undefined
    } else if (wasNews) {
      timer ??= setTimeout(() => {
        stop()
        settle()
      }, REST_MS)
    }
  })
  function stop(): void {
    unsubscribe()
    clearTimeout(timer)
    if (watches.get(threadId) === stop) watches.delete(threadId)
  }
  watches.set(threadId, stop)
  return stop
}

async function showInBrowser(
  { title, threadId, ...options }: ProcedurePayload<'showNotification'> & { threadId: string },
  isWanted: () => boolean,
  whenSettled: (close: () => void) => () => void,
) {
  if (globalThis.Notification?.permission !== 'granted' || (await isUserInOtherTab())) return
  // Check again whether to notify the user, who may have returned to this tab while the other tabs were being
  // asked.
  if (!isWanted()) return
  // Use the thread's id on the host, because the service worker also uses that one for its notifications.
  const tag = notificationTag(parseRemoteEntityId(threadId, 'thread')?.remoteId ?? threadId)
  // On phones and tablets, only the service worker may show notifications. A press opens the path in `data`.
  if (['android', 'ios'].includes(detectClientPlatform())) {
    const registration = await navigator.serviceWorker?.getRegistration()
    const data = `/thread/${encodeURIComponent(threadId)}`
    await registration?.showNotification(title, { ...options, tag, data })
    const shown = await registration?.getNotifications({ tag })
    whenSettled(() => shown?.forEach((notification) => notification.close()))
    return
  }
  // Because of the tag, several tabs of a browser show a single notification.
  const notification = new Notification(title, { ...options, tag })
  notification.onclose = whenSettled(() => notification.close())
  notification.onclick = () => {
    notification.close()
    window.focus()
    openNotificationTarget(threadId)
  }
}
