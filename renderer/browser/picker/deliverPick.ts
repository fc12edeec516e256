import { focusComposerInSight } from '../../composer/controls/focusPrompt.ts'
import { useBrowserAttachInboxStore } from '../../composer/inbox/useBrowserAttachInboxStore.ts'
import { t } from '../../frame/text/t.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { selectedElementCaption } from '../../frame/util/selectorBlocks.ts'
import { callHost } from '../../runtime/bridge.ts'
import { localFileUrl } from '../../runtime/values/fileUrls.ts'
import { resolveHostFileAccess } from '../../runtime/values/hostFileAccess.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getDraftPaneProjectId, isDraftPaneId, paneComposerKey } from '../../state/drafts/draftPaneId.ts'
import { getThread } from '../../state/selectors/records.ts'
import { stageLaunchAttachments } from '../../threads/actions/launch/launchThread.ts'
import type { BrowserPickCapture } from '../tabs/useBrowserTabsStore.ts'
import type { BrowserPickRoute } from './pickTargets.ts'

/**
 * The result of adding a picked element to a thread. Shown in the window where the user picked the element.
 */
export type PickNotice = { tone: 'success' | 'warning' | 'danger'; text: string }

/** Adds a picked element to a thread or draft in this window. */
export async function deliverPick(
  picked: BrowserPickCapture,
  threadId: string,
  route: Exclude<BrowserPickRoute, 'ask'>,
): Promise<PickNotice> {
  let capture: BrowserPickCapture
  try {
    capture = await relocatePickedImage(picked, threadId)
  } catch (error) {
    return { tone: 'danger', text: translateErrorMessage(error) }
  }
  const toComposer = () => useBrowserAttachInboxStore.getState().enqueue({ threadId, ...capture })
  if (route === 'composer') {
    toComposer()
    // Focus the composer, because the user's next input should describe the task, not go to the page.
    if (isDraftPaneId(threadId)) focusComposerInSight(paneComposerKey(threadId))
    else useAppStore.getState().requestComposerFocus(threadId)
    return { tone: 'success', text: t('The element was added to the composer.') }
  }
  try {
    const input = pickTerminalInput(capture)
    const thread = getThread(threadId)
    await callHost('stageThreadInput', {
      threadId,
      ...(thread ? await stageLaunchAttachments(thread, input) : input),
    })
    return { tone: 'success', text: t('The element was added to the terminal.') }
  } catch {
    toComposer()
    return {
      tone: 'warning',
      text: t("The terminal didn't accept the element. It was added to the composer instead."),
    }
  }
}

function pickTerminalInput({ attachmentPath: path, mimeType, selector, sourceUrl }: BrowserPickCapture) {
  const prompt = selectedElementCaption(selector, sourceUrl)
  return {
    prompt,
    segments: [
      { kind: 'attachment' as const, path, mimeType },
      { kind: 'text' as const, content: prompt },
    ],
  }
}

/**
 * If the thread is on another machine, stores a copy of the element's image that is uploaded there with the
 * message.
 */
async function relocatePickedImage(
  capture: BrowserPickCapture,
  threadId: string,
): Promise<BrowserPickCapture> {
  const { threads, projects } = useAppStore.getState()
  const record = isDraftPaneId(threadId)
    ? projects.find(({ id }) => id === getDraftPaneProjectId(threadId))
    : threads.find(({ id }) => id === threadId)
  const save = record && resolveHostFileAccess(record).saveClipboardImage
  if (!save) return capture
  const data = await callHost('readLocalImageFile', { url: localFileUrl(capture.attachmentPath) })
  return { ...capture, attachmentPath: await save({ data: new Uint8Array(data), extension: 'png' }) }
}
