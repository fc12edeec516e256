import * as z from 'zod'
import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { lazy } from '../../contracts/kit.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { type ThreadConfig, ThreadConfigSchema } from '../../contracts/records/threads/threadConfig.ts'
import { threadConfigsEqual } from '../../contracts/records/threads/threadConfigEquality.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { webStorage } from '../../state/persistence/webStorage.ts'
import { getThread } from '../../state/selectors/records.ts'
import { holdsModel } from '../../state/threads/pendingConfig.ts'

/*
 * A thread's host hears of another model with the next message. Until then the choice goes where the text of that message
 * goes: over a reload, and into the thread's own window and back.
 */

const ModelChoiceSchema = lazy(() =>
  ThreadConfigSchema.pick({
    model: true,
    effort: true,
    contextSize: true,
    fast: true,
    thinking: true,
    workflows: true,
    selectionBinding: true,
  }),
)

const LeftSchema = lazy(() =>
  z.object({ agentKind: z.string(), instead: ModelChoiceSchema, choice: ModelChoiceSchema }),
)

const keyOf = (threadId: string) => `quorvane-chosen-model:${threadId}`

/**
 * What this window has left or taken over: once is enough, since what the host tells later may be newer. With the model that
 * the host has told last: an agent at work has the one before for as long as its turn takes.
 */
const known = new Map<string, { text: string; told: ThreadConfig | undefined }>()

const toldModel = (threadId: string): ThreadConfig | undefined =>
  ModelChoiceSchema.safeParse(useAppStore.getState().lastRuntimeConfigByThreadId[threadId]).data

const readLeft = (text: string | null | undefined) => LeftSchema.safeParse(parseJson(text ?? '')).data

/** The thread is as it was before. A crew changes together with its lead's model, and holds as long as the page. */
export function leaveChosenModel({ id, agentKind, config: before }: Thread, config: ThreadConfig): void {
  if (before.crew || config.crew) return forget(id)
  const [was, choice] = [ModelChoiceSchema.parse(before), ModelChoiceSchema.parse(config)]
  if (threadConfigsEqual(was, choice)) return
  // What is stored may be another window's choice, which isn't shown here, or be with the host by now.
  const left = readLeft(known.get(id)?.text)
  const isShown = left?.agentKind === agentKind && threadConfigsEqual(left.choice, was)
  const instead = isShown ? left.instead : was
  forget(id)
  if (threadConfigsEqual(instead, choice)) return
  keep(id, JSON.stringify({ agentKind, instead, choice }))
}

function keep(threadId: string, text: string): void {
  const storage = webStorage()
  try {
    storage?.setItem(keyOf(threadId), text)
  } catch {
    // Without room the choice holds as long as the page.
    return
  }
  if (storage) known.set(threadId, { text, told: toldModel(threadId) })
}

/** An agent that only wakes may do so with its earlier model. Answers what leaves the choice again if the host refuses it. */
export function forgetSentModel(threadId: string, sent: ThreadConfig): () => void {
  const read = () => webStorage()?.getItem(keyOf(threadId))
  const text = read()
  const left = readLeft(text)
  const isSent = left !== undefined && !threadConfigsEqual(left.instead, ModelChoiceSchema.parse(sent))
  if (isSent) forget(threadId)
  return () => {
    if (isSent && text && !read()) keep(threadId, text)
  }
}

function forget(threadId: string): void {
  known.delete(threadId)
  webStorage()?.removeItem(keyOf(threadId))
}

/** Whichever window has chosen last has done so for all, unless the host has heard of yet another model since. */
export function takeOverChosenModel(threadId: string): void {
  const text = webStorage()?.getItem(keyOf(threadId))
  const { pendingByThreadId, updateThreadConfig, dropPendingModel } = useAppStore.getState()
  // Another window has sent a message since.
  if (!text && known.delete(threadId)) return dropPendingModel(threadId)
  if (!text) return
  const [left, thread, told] = [readLeft(text), getThread(threadId), toldModel(threadId)]
  const held = known.get(threadId)
  if (text === held?.text) {
    if (threadConfigsEqual(told, held.told)) return
    known.set(threadId, { text, told })
    if (!told || !threadConfigsEqual(told, left?.choice)) return
    // A message that had to wait for the agent has brought it to the host.
    forget(threadId)
    return dropPendingModel(threadId)
  }
  if (!left || thread?.agentKind !== left.agentKind || thread.config.crew) return
  const pending = pendingByThreadId[threadId]?.config
  const isChosenHere = pending !== undefined && holdsModel(pending)
  if (!isChosenHere && !threadConfigsEqual(ModelChoiceSchema.parse(thread.config), left.instead)) return
  known.set(threadId, { text, told })
  const none = {
    effort: undefined,
    contextSize: undefined,
    fast: undefined,
    thinking: undefined,
    workflows: undefined,
    selectionBinding: undefined,
  }
  updateThreadConfig(threadId, withFields(thread.config, { ...none, ...left.choice }))
}
