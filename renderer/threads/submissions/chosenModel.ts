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
 * A thread's host receives a newly chosen model only with the next message. Until then, the choice is stored
 * like the draft of that message: it survives a reload, and moves to the thread's own window and back.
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
 * The model choices that this window has stored or adopted from other windows, keyed by thread. Each choice
 * is adopted only once, so that it doesn't replace a model that the host reports later.
 *
 * `told` is the model that the host has reported last. As long as the host repeats it, the choice stays,
 * because a working agent keeps its earlier model until its turn ends.
 */
const known = new Map<string, { text: string; told: ThreadConfig | undefined }>()

const toldModel = (threadId: string): ThreadConfig | undefined =>
  ModelChoiceSchema.safeParse(useAppStore.getState().lastRuntimeConfigByThreadId[threadId]).data

const readLeft = (text: string | null | undefined) => LeftSchema.safeParse(parseJson(text ?? '')).data

/**
 * Stores a newly chosen model, so that it survives a reload. Expects the thread as it was before the choice.
 * If the thread has a crew, stores nothing, because the crew changes together with the model.
 */
export function storeChosenModel({ id, agentKind, config: before }: Thread, config: ThreadConfig): void {
  if (before.crew || config.crew) return forget(id)
  const [was, choice] = [ModelChoiceSchema.parse(before), ModelChoiceSchema.parse(config)]
  if (threadConfigsEqual(was, choice)) return
  // The user may be changing an earlier choice that wasn't sent yet. In that case, remember the model from
  // before the earlier choice. This doesn't apply if the thread shows another model than the earlier choice,
  // for example because that was made in another window.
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
    // If storage is full, the chosen model is forgotten when the page is closed.
    return
  }
  if (storage) known.set(threadId, { text, told: toldModel(threadId) })
}

/**
 * Forgets the stored model once a message was sent with it. Keeps it if the message was sent with the earlier
 * model, because the choice is then still to be sent. Returns a function that stores the model again if the
 * host refuses the message.
 */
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

/**
 * Adopts the model that was last chosen for a thread, in any window, unless the host has reported yet another
 * model since.
 */
export function takeOverChosenModel(threadId: string): void {
  const text = webStorage()?.getItem(keyOf(threadId))
  const { pendingByThreadId, updateThreadConfig, dropPendingModel } = useAppStore.getState()
  // Another window has sent the chosen model to the host with a message, or the user has taken the choice
  // back there. Forget the choice here, too.
  if (!text && known.delete(threadId)) return dropPendingModel(threadId)
  if (!text) return
  const [left, thread, told] = [readLeft(text), getThread(threadId), toldModel(threadId)]
  const held = known.get(threadId)
  if (text === held?.text) {
    if (threadConfigsEqual(told, held.told)) return
    known.set(threadId, { text, told })
    if (!told || !threadConfigsEqual(told, left?.choice)) return
    // The host already got the chosen model with a queued message, so the stored choice is no longer needed.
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
