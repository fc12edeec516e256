import { useShallow } from 'zustand/react/shallow'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useBrowserAttachInboxStore } from '../../composer/inbox/useBrowserAttachInboxStore.ts'
import { type ComposerUi, useComposerUiStore } from '../../composer/useComposerUiStore.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { t } from '../../frame/text/t.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { toast } from '../../frame/toast/toast.ts'
import { selectedElementCaption } from '../../frame/util/selectorBlocks.ts'
import { callHost } from '../../runtime/bridge.ts'
import { localFileUrl } from '../../runtime/values/fileUrls.ts'
import { resolveHostFileAccess } from '../../runtime/values/hostFileAccess.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { AppState } from '../../state/app/types.ts'
import { getDraftPaneProjectId, isDraftPaneId } from '../../state/drafts/draftPaneId.ts'
import { type PickerAttachment, useBrowserTabsStore } from '../tabs/useBrowserTabsStore.ts'

export type BrowserPickTarget = { threadId: string; title: string; canRouteToTerminal: boolean }
type PickRoute = 'composer' | 'terminal'

export type ElementPicker = ReturnType<typeof useBrowserElementPicker>

const BROWSER_PICKER_THREAD_PREFIX = 'picker-'

const browser = useBrowserTabsStore.getState

/** Has the user point at an element of the page, and hands it to a thread or a draft that is on screen. */
export function useBrowserElementPicker() {
  const pickerActive = useBrowserTabsStore((state) => state.pickerActive)
  const pendingPickerAttachment = useBrowserTabsStore((state) => state.pendingPickerAttachment)
  const threadTargets = useAppStore(useShallow(targetIds)).map(describeTarget)
  return {
    pickerActive,
    pendingPickerAttachment,
    threadTargets,
    startPicker,
    async chooseTargetForPendingPick(threadId: string, route: PickRoute) {
      const { pendingPickerAttachment: pending, setPendingPickerAttachment } = browser()
      if (!pending) return
      setPendingPickerAttachment(null)
      await deliver(pending, threadId, route)
    },
    cancelPendingPick: () => browser().setPendingPickerAttachment(null),
  }
}

function targetIds({ view }: AppState): string[] {
  if (view.kind === 'draft') return [`draft:${view.projectId}`]
  return view.kind === 'thread' ? [...view.panes] : []
}

function describeTarget(threadId: string): BrowserPickTarget {
  const { threads, projects } = useAppStore.getState()
  if (isDraftPaneId(threadId)) {
    const project = projects.find(({ id }) => id === getDraftPaneProjectId(threadId))
    const title = project ? t('New thread in {0}', { 0: project.name }) : t('New thread')
    return { threadId, title, canRouteToTerminal: false }
  }
  const title = threads.find(({ id }) => id === threadId)?.title || t('Thread')
  return { threadId, title, canRouteToTerminal: composerUi(threadId).presentation === 'terminal' }
}

function composerUi(threadId: string): ComposerUi {
  const known = useComposerUiStore.getState().byThread[threadId]
  const thread = useAppStore.getState().threads.find(({ id }) => id === threadId)
  return known ?? { presentation: thread?.presentationMode ?? 'terminal', collapsed: false }
}

/** None where the user has to choose. */
function routeOf({ threadId, canRouteToTerminal }: BrowserPickTarget): PickRoute | undefined {
  if (!canRouteToTerminal) return 'composer'
  const { cliPickerTarget } = useSharedSettingsStore.getState()
  if (cliPickerTarget !== 'ask') return cliPickerTarget
  return composerUi(threadId).collapsed ? 'terminal' : undefined
}

let lastPick = 0

async function startPicker(): Promise<void> {
  const { pickerActive, activeTabId: tabId, setPickerActive, setPendingPickerAttachment } = browser()
  if (pickerActive) {
    ignoreFailure(callHost('browserCancelPicker'))
    return setPickerActive(false)
  }
  const targets = targetIds(useAppStore.getState()).map(describeTarget)
  if (!tabId) return void toast.danger(t('Open a page first.'))
  if (targets.length === 0)
    return void toast.danger(t('Open a thread or a draft first, to pick the element for.'))

  lastPick += 1
  const pick = lastPick
  setPendingPickerAttachment(null)
  setPickerActive(true)
  try {
    const threadId = BROWSER_PICKER_THREAD_PREFIX + crypto.randomUUID()
    const outcome = await callHost('browserStartPicker', { threadId, tabId })
    if (!outcome.ok) return void toast.danger(outcome.error ?? t('The element could not be picked.'))
    if (outcome.cancelled) return
    const { attachmentPath: path, attachmentName: name, mimeType, selector, sourceUrl, rect } = outcome
    if (!path || !name || !selector || !sourceUrl) {
      return void toast.danger(t('The picked element came without its picture or address.'))
    }
    const anchor = rect && belowElement(tabId, rect)
    const picked = {
      path,
      name,
      mimeType: mimeType ?? 'image/png',
      selector,
      sourceUrl,
      ...(anchor && { anchor }),
    }
    const [target, ...others] = targets
    const route = others.length === 0 && routeOf(target!)
    if (route) await deliver(picked, target!.threadId, route)
    else setPendingPickerAttachment(picked)
  } catch (error) {
    toast.danger(translateErrorMessage(error))
  } finally {
    // A cancelled pick may answer when the next one runs already.
    if (pick === lastPick) setPickerActive(false)
  }
}

async function deliver(picked: PickerAttachment, threadId: string, route: PickRoute): Promise<void> {
  let path: string
  try {
    path = await reachablePath(picked.path, threadId)
  } catch (error) {
    return void toast.danger(translateErrorMessage(error))
  }
  const { name, mimeType, selector, sourceUrl } = picked
  const toComposer = () =>
    useBrowserAttachInboxStore.getState().enqueue({
      threadId,
      attachmentPath: path,
      attachmentName: name,
      mimeType,
      selector,
      sourceUrl,
    })
  if (route === 'composer') {
    toComposer()
    return void toast.success(t('The element is in the composer.'))
  }
  const prompt = selectedElementCaption(selector, sourceUrl)
  try {
    await callHost('stageThreadInput', {
      threadId,
      prompt,
      segments: [
        { kind: 'attachment', path, mimeType },
        { kind: 'text', content: prompt },
      ],
    })
    toast.success(t('The element is in the terminal.'))
  } catch {
    toComposer()
    toast.warning(t('The terminal did not take the element. It is in the composer instead.'))
  }
}

/** The picture lies on this machine; a thread of another one needs a copy that travels with its message. */
async function reachablePath(path: string, threadId: string): Promise<string> {
  const { threads, projects } = useAppStore.getState()
  const record = isDraftPaneId(threadId)
    ? projects.find(({ id }) => id === getDraftPaneProjectId(threadId))
    : threads.find(({ id }) => id === threadId)
  const save = record && resolveHostFileAccess(record).saveClipboardImage
  if (!save) return path
  const data = await callHost('readLocalImageFile', { url: localFileUrl(path) })
  return save({ data: new Uint8Array(data), extension: 'png' })
}

function belowElement(tabId: string, rect: { x: number; y: number; height: number }) {
  const page = findBrowserPageRect(tabId)
  return page && { x: page.left + rect.x, y: page.top + rect.y + rect.height }
}

/** Where the tab's page is on screen, or else any page. */
export function findBrowserPageRect(tabId: string): DOMRect | undefined {
  const boxes = [...document.querySelectorAll<HTMLElement>('[data-tab-id]')]
    .toSorted((a, b) => Number(b.dataset.tabId === tabId) - Number(a.dataset.tabId === tabId))
    .map((element) => element.getBoundingClientRect())
  return boxes.find(({ width, height }) => width > 0 && height > 0)
}
