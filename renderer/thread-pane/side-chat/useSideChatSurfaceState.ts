import { useEffect, useEffectEvent, useRef, useState } from 'react'
import {
  getHostAgentStatusLists,
  selectAgentStatusesForLocation,
} from '../../agents/statuses/hostAgentStatuses.ts'
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import {
  type SideChatEntry,
  type SideChatSelection,
  sideChatComposerId,
} from '../../contracts/shell/sideChat.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hasPromptContent } from '../../runtime/values/segments.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { DraftContent } from '../../state/drafts/draftContent.ts'
import { useProject } from '../../state/selectors/records.ts'
import {
  draftContentFromSideChatEntry,
  initialSideChatSelection,
  sideChatPromptFromDraft,
} from './sideChatDraft.ts'
import { startSideChatThread } from './startSideChatThread.ts'
import { updateSideChatPanelEntry } from './useSideChatPanelStore.ts'

export type SideChatSurface = 'panel' | 'window'

const HAND_OVER_MS = 300

/**
 * The state of a shown side chat: a draft until its first message, then a thread. Key its component by the
 * side chat's id.
 */
export function useSideChatSurfaceState(entry: SideChatEntry, surface: SideChatSurface) {
  const { id } = entry
  const composerId = sideChatComposerId(id ?? entry.source.id)
  const project = useProject(entry.source.projectId)
  const [draftContent, setDraftContent] = useState(() => draftContentFromSideChatEntry(entry))
  const [selection, setSelection] = useState(() =>
    initialSideChatSelection(
      entry,
      selectAgentStatusesForLocation(getHostAgentStatusLists(project?.remoteServerId), project?.location),
    ),
  )
  const [createdId, setCreatedId] = useState<string>()
  const [busy, setBusy] = useState(false)
  const [isThreadLost, setThreadLost] = useState(false)
  const threadId = createdId ?? (isThreadLost ? undefined : entry.existingThreadId)
  /**
   * Whether the first message was sent. A ref, because a second Enter or an effect that runs twice may come
   * before the next render.
   */
  const hasStarted = useRef(threadId !== undefined)
  const readDraft = () => ({ ...sideChatPromptFromDraft(draftContent), selection })

  /**
   * Copies the draft to the side panel's store. From there, the desktop shell receives it when a quote is
   * added or the side chat is shown again.
   */
  function mirror(content: DraftContent, chosen: SideChatSelection, boundId?: string) {
    const { prompt, segments } = sideChatPromptFromDraft(content)
    if (surface === 'panel') updateSideChatPanelEntry(id, prompt, chosen, segments, boundId)
  }

  async function start(prompt: string, given?: readonly PromptSegment[], chosen = selection): Promise<void> {
    if (hasStarted.current || !project || !hasPromptContent(prompt, given)) return
    hasStarted.current = true
    setBusy(true)
    const segments = [...(given ?? [{ kind: 'text', content: prompt } as const])]
    await startSideChatThread(entry, project, { prompt, segments, selection: chosen }, (created) => {
      if (entry.unsent) {
        const left = draftContentFromSideChatEntry(entry.unsent)
        useAppStore.getState().saveThreadDraftContent(created, left)
      }
      setCreatedId(created)
      mirror(draftContent, chosen, created)
    })
    setBusy(false)
  }

  const [{ autoStart }] = useState(entry)
  const startByItself = useEffectEvent(() => void start(entry.prompt, entry.segments))
  const hasProject = project !== undefined
  useEffect(() => {
    if (autoStart && hasProject) startByItself()
  }, [autoStart, hasProject])

  const handOverDraft = useEffectEvent(() => {
    if (!hasStarted.current) ignoreFailure(callHost('bindSideChatThread', { id, ...readDraft() }))
  })
  useEffect(() => {
    const handOver = () => handOverDraft()
    window.addEventListener('pagehide', handOver)
    return () => {
      window.removeEventListener('pagehide', handOver)
      handOver()
    }
  }, [])
  // While this window shows a draft, send its text to the main window after each change. If the user asks a
  // question from there, the question replaces this draft, and only the text that the main window has
  // received is kept.
  useEffect(() => {
    if (surface === 'panel' || autoStart) return undefined
    const timer = setTimeout(handOverDraft, HAND_OVER_MS)
    return () => clearTimeout(timer)
  }, [surface, autoStart, draftContent])

  // New quotes are stored under the side chat's id. Once there is a thread, its composer uses the thread's id
  // instead, so move them there.
  const hasMail = useComposerInputInboxStore(({ itemsByComposer }) => composerId in itemsByComposer)
  useEffect(() => {
    if (!hasMail || !threadId) return
    const { drain, enqueue } = useComposerInputInboxStore.getState()
    for (const batch of drain(composerId)) enqueue(threadId, batch)
    useAppStore.getState().requestComposerFocus(threadId)
  }, [hasMail, composerId, threadId])

  return {
    composerId,
    project,
    threadId,
    busy,
    start,
    /**
     * Puts the side chat's question back into its draft, so that the user can send it again. Call if the
     * window was closed before the host received the question.
     */
    returnToDraft() {
      hasStarted.current = false
      setThreadLost(true)
    },
    readDraft,
    draftContent,
    setDraftContent(content: DraftContent) {
      setDraftContent(content)
      mirror(content, selection)
    },
    selection,
    setSelection(chosen: SideChatSelection) {
      setSelection(chosen)
      mirror(draftContent, chosen)
    },
  }
}

export type SideChatSurfaceState = ReturnType<typeof useSideChatSurfaceState>
