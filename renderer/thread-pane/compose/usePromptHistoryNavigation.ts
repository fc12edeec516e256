/*
 * Lets the arrow keys replace the draft with earlier prompts. The returned handler gives true if
 * it used the key, and false if the editor should treat it as usual. Between key presses it
 * remembers only the shown prompt's id and content, and reads the history anew each time.
 */
import { type KeyboardEvent, useRef } from 'react'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import { useAppStore } from '../../state/app/store.ts'
import { emptyDraft, isEmptyDraft } from '../../state/drafts/draftContent.ts'
import { buildDraftFromUserContent } from '../../timeline/revert/buildDraftFromUserContent.ts'
import { ownParts } from '../../timeline/rows/userMessage/ownWords.ts'
import { hasModifier } from '../requests/formKit/handleOptionKeys.ts'
import { contentOf } from './findResendCandidate.ts'
import type { ThreadDraft } from './useThreadDraft.ts'

/**
 * Steps through the thread's earlier prompts with the arrow keys, starting from an empty
 * composer. Any edit ends that.
 */
export function usePromptHistoryNavigation(
  threadId: string,
  draft: ThreadDraft,
  /**
   * The agent's slash commands. Undefined until the agent has reported them. Prompts with skills can't be
   * restored before that.
   */
  commands: readonly SlashCommandEntry[] | undefined,
): (event: KeyboardEvent) => boolean {
  const browsing = useRef<{ itemId: string; shownKey: string }>(undefined)
  return (event) => {
    const editor = draft.editor.current
    const isOlder = event.key === 'ArrowUp'
    if (!editor || hasModifier(event) || (!isOlder && event.key !== 'ArrowDown')) return false
    const content = draft.read()
    // Content that differs from what was last put in means the user has edited it, so it is now an
    // ordinary draft.
    if (browsing.current?.shownKey !== JSON.stringify(content)) browsing.current = undefined
    if (!browsing.current && !(isOlder && isEmptyDraft(content))) return false
    // In a prompt of several lines, the arrows move the caret until it reaches the first or last
    // line.
    if (browsing.current && !editor.caretLineEdges()[isOlder ? 'first' : 'last']) return false

    const history = promptsOf(threadId)
    const position = history.findIndex(({ id }) => id === browsing.current?.itemId)
    // With three prompts, the first ArrowUp gives index 2, the newest. ArrowDown from there gives
    // index 3, which doesn't exist, so the composer becomes empty again.
    const entry = history[(position < 0 ? history.length : position) + (isOlder ? -1 : 1)]
    if (!entry && isOlder) return false
    const parts = entry ? ownParts(contentOf(entry)) : []
    if (!commands && parts.some(({ kind }) => kind === 'skill')) return false

    event.preventDefault()
    draft.replace(entry ? buildDraftFromUserContent(parts, commands ?? []) : emptyDraft)
    editor.placeCaret(isOlder ? 'start' : 'end')
    // The draft is read back after the replacement, so that the next comparison uses the editor's
    // own form of the content.
    browsing.current = entry && { itemId: entry.id, shownKey: JSON.stringify(draft.read()) }
    return true
  }
}

function promptsOf(threadId: string) {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  return (runtimeItemIdsByThread[threadId] ?? []).flatMap((id) => {
    const item = runtimeItemsByIdByThread[threadId]?.[id]
    return item?.type === 'user_message' && !item.parentItemId && ownParts(contentOf(item)).length > 0
      ? item
      : []
  })
}
