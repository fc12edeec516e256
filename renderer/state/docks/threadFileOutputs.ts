/*
 * Collects the files that a thread's messages attach or link to, and merges repeated mentions into
 * one list. Each completed message gives its attachments and, if the assistant wrote it, the files
 * its links lead to. The results are then merged, newest message first, and split by category. Two
 * caches keep this cheap: one holds the merged result for a list of item ids, the other the files
 * of a single item. Both depend on the agent's formatter, and both hand out shared arrays that
 * callers must not change.
 */
import { isImageFile, pathBaseName } from '../../runtime/values/fileTypes.ts'
import { assistantItemText } from '../conversation/projection/assistantText.ts'
import { isSameSeen, seenItems, type SeenItems } from '../conversation/projection/firstChangedIndex.ts'
import { itemPayloadOfType } from '../conversation/projection/itemPayload.ts'
import { isVideoSource } from '../conversation/projection/videos.ts'
import type { RuntimeItem } from '../conversation/items/types.ts'
import { messageLinks } from '../../timeline/media/collection/messageLinks.ts'
import { useAppStore } from '../app/store.ts'
import type { AppState } from '../app/types.ts'
import type { MessageLinks } from './resolveLinkTarget.ts'
import { threadsById } from '../selectors/records.ts'
import { localFile, resolveLinkTarget, type ThreadFileOutput } from './resolveLinkTarget.ts'

/*
 * The files that a thread's finished messages attach or link to, so that the user doesn't have to search for
 * them.
 */

export type ThreadFileOutputGroups = { files: ThreadFileOutput[]; artifacts: ThreadFileOutput[] }
type Outputs = ThreadFileOutputGroups & { all: ThreadFileOutput[] }

/**
 * Shared, so that a thread without files gives the same reference on each call and its components
 * don't render again.
 */
const noOutputs: ThreadFileOutput[] = []
const nothing: Outputs = { all: noOutputs, files: noOutputs, artifacts: noOutputs }

type Formatter = ReturnType<MessageLinks['formatterFor']>
type Cached = { seen: SeenItems; formatter: Formatter; outputs: Outputs }
/**
 * The ids alone don't prove that a result is current, because an item can change while the list
 * stays the same. So the entry also keeps what was seen and the formatter, and both are checked
 * before it is used.
 */
const outputsByIds = new WeakMap<readonly string[], Cached>()

/** Returns the files from a thread's messages, those of the newest message first. */
export function useThreadFileOutputs(threadId: string | null): ThreadFileOutput[] {
  return useAppStore((state) => selectThreadFileOutputs(state, threadId).all)
}

export function useThreadFileOutputGroups(threadId: string | null): ThreadFileOutputGroups {
  return useAppStore((state) => selectThreadFileOutputs(state, threadId))
}

export function selectThreadFileOutputs(state: AppState, threadId: string | null): Outputs {
  const items = threadId === null ? undefined : state.runtimeItemsByIdByThread[threadId]
  if (threadId === null || !items) return nothing
  const seen = seenItems(state, threadId)
  if (seen.ids.length === 0) return nothing
  // If the thread isn't in the list, its agent is unknown and the text is read as plain Markdown.
  const agentKind = threadsById(state.threads).get(threadId)?.agentKind
  const formatter = agentKind === undefined ? undefined : messageLinks.formatterFor(agentKind)
  const cached = outputsByIds.get(seen.ids)
  if (cached && isSameSeen(cached.seen, seen) && cached.formatter === formatter) {
    return cached.outputs
  }
  // Only the messages are reversed, not the files within one. If the first message has a and b,
  // and the second has c, the result is c, a, b. `toReversed` makes a copy, which leaves the id
  // list in its order. Ids without an item are skipped.
  const found = seen.ids.toReversed().flatMap((id) => (items[id] ? outputsOfItem(items[id], formatter) : []))
  const all = mergeFileOutputs(found)
  const outputs = {
    all,
    files: all.filter(({ category }) => category === 'file'),
    artifacts: all.filter(({ category }) => category === 'artifact'),
  }
  outputsByIds.set(seen.ids, { seen, formatter, outputs })
  return outputs
}

/**
 * Merges several mentions of the same file, given newest first. The file is listed at its latest mention. If
 * it was also attached to a message, the attachment's name is used.
 */
export function mergeFileOutputs(found: readonly ThreadFileOutput[]): ThreadFileOutput[] {
  // Setting a key again keeps its place in a Map, so a file stays at its newest mention even when
  // an older one changes its category or name.
  const merged = new Map<string, ThreadFileOutput>()
  for (const output of found) {
    const kept = merged.get(output.target)
    if (!kept) {
      merged.set(output.target, output)
    } else if (output.category === 'file') {
      // A name that differs from the path's last part was given on purpose and is kept. Otherwise
      // the older mention may supply one: `/up/1.pdf`, linked as `1.pdf` and attached as
      // `Offer.pdf`, ends up as `Offer.pdf`. The entry is copied, because the original also
      // belongs to the cached result of its item.
      const name = kept.name === pathBaseName(kept.target) ? output.name : kept.name
      if (kept.category !== 'file' || name !== kept.name)
        merged.set(output.target, { ...kept, category: 'file', name })
    }
  }
  return [...merged.values()]
}

type ItemOutputs = { formatter: Formatter; outputs: ThreadFileOutput[] }
/**
 * Lets a new message be parsed without parsing the earlier ones again. This relies on a changed
 * item being a new object, since an item edited in place would keep its old files.
 */
const outputsByItem = new WeakMap<RuntimeItem, ItemOutputs>()

function outputsOfItem(item: RuntimeItem, formatter: Formatter): ThreadFileOutput[] {
  // Messages that are still being written are left out, since their links may be incomplete. Items
  // with a parent are skipped too.
  if (item.parentItemId || item.state !== 'completed') return noOutputs
  if (item.type !== 'user_message' && item.type !== 'assistant_message') return noOutputs
  const cached = outputsByItem.get(item)
  if (cached && cached.formatter === formatter) return cached.outputs
  const outputs = [...attachedFiles(item), ...linkedFiles(item, formatter)]
  outputsByItem.set(item, { formatter, outputs })
  return outputs
}

function attachedFiles(item: RuntimeItem): ThreadFileOutput[] {
  // The cast only satisfies the types. Assistant messages come through here as well, and a payload
  // that can't be read counts as having no content.
  const { content } = itemPayloadOfType(item, item.type as 'user_message') ?? { content: [] }
  return content.flatMap((part) => {
    if (
      part.kind !== 'file' ||
      isImageFile(part.path, part.mimeType) ||
      isVideoSource(part.path, part.mimeType)
    )
      return []
    // An empty name becomes undefined, so that the default of `localFile`, the last part of the
    // path, applies.
    return localFile(part.path, 'file', part.name || undefined)
  })
}

function linkedFiles(item: RuntimeItem, formatter: Formatter): ThreadFileOutput[] {
  if (item.type !== 'assistant_message') return noOutputs
  const text = assistantItemText(item)
  // The conversion comes before the check for a bracket, because the formatter may be what turns
  // the agent's notation into links.
  const markdown = formatter ? formatter(text) : text
  if (!markdown.includes('[')) return noOutputs // Parsing Markdown is expensive.
  return messageLinks
    .listAddresses(markdown)
    .flatMap((address) => resolveLinkTarget(address, messageLinks) ?? [])
}
