import { readdir, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { attachmentPlace, attachmentsFolder, attachmentsMark, threadFolder } from '../files/attachments.ts'
import type { HostContext } from '../hostContext.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'

export type AttachmentRelease = {
  /** Deletes the files of a thread that is being removed, unless another thread uses them, such as a fork. */
  ofThread(threadId: string): void
  /** Deletes files that no thread has used for a long time, such as those of messages that weren't sent. */
  ofNobody(): void
}

const UNUSED = 'unusedAttachments'

/** How long unused files are kept. A draft may still need them, and the host doesn't know the drafts. */
const KEPT_UNUSED_MS = 30 * 24 * 60 * 60_000

/**
 * Deletes attachments that no message uses any more. Each attachment has a folder of its own, so whole
 * folders are deleted.
 */
export function createAttachmentRelease({
  dataDir,
  store,
  log,
}: Pick<HostContext, 'dataDir' | 'store' | 'log'>): AttachmentRelease {
  const root = attachmentsFolder(dataDir)
  const mark = attachmentsMark(dataDir)
  // Search the threads' states, too, because they contain the queued messages.
  const ofThread = store.prepare(`
    SELECT payload AS text FROM items WHERE thread_id = ? AND type = 'user_message' AND instr(payload, ?)
    UNION ALL SELECT record FROM thread_states WHERE thread_id = ? AND instr(record, ?)`)
  const ofAll = store.prepare(`
    SELECT payload AS text FROM items WHERE type = 'user_message' AND instr(payload, ?)
    UNION ALL SELECT record FROM thread_states WHERE instr(record, ?)`)

  /**
   * The attachment folders of all threads that are being removed. They are collected first and then checked
   * together, because searching all conversations once per thread would block the host.
   */
  let named = new Set<string>()
  let removed: string[] = []

  function foldersIn(rows: readonly { text: string }[]): string[] {
    const mentions = rows.flatMap(({ text }) => text.split(mark).slice(1))
    return mentions.flatMap((mention) => attachmentPlace(mention)?.folder ?? [])
  }

  async function removeUnused(): Promise<void> {
    const [found, threadIds] = [named, removed]
    named = new Set()
    removed = []
    // A new thread's first files are in the folder of its draft.
    for (const ownerId of threadIds.flatMap((id) => [id, `draft-${id}`])) {
      const owner = threadFolder(dataDir, ownerId)
      const own = await readdir(owner).catch(() => [])
      for (const name of own) found.add(join(owner.slice(root.length + 1), name))
    }
    if (found.size === 0) return
    for (const used of usedFolders()) found.delete(used)
    await remove(found)
  }

  const usedFolders = () => foldersIn(ofAll.all<{ text: string }>(mark, mark))

  async function remove(folders: Iterable<string>): Promise<void> {
    for (const folder of folders) {
      await rm(join(root, folder), { recursive: true, force: true })
      await rmdir(join(root, dirname(folder))).catch(() => undefined) // Fails if it isn't empty.
    }
  }

  async function removeLongUnused(): Promise<void> {
    const present = await readdir(root, { recursive: true }).catch(() => [])
    const unused = new Set(present.flatMap((path) => attachmentPlace(path)?.folder ?? []))
    for (const used of usedFolders()) unused.delete(used)
    const before = readHostValue<Record<string, number>>(store, UNUSED) ?? {}
    const now = Date.now()
    const since = [...unused].map((folder) => [folder, before[folder] ?? now] as const)
    const isDue = ([, time]: readonly [string, number]) => now - time >= KEPT_UNUSED_MS
    writeHostValue(store, UNUSED, Object.fromEntries(since.filter((entry) => !isDue(entry))))
    await remove(since.filter(isDue).map(([folder]) => folder))
  }

  const report = (error: unknown) => log('threads', String(error))
  return {
    ofThread(threadId) {
      const folders = foldersIn(ofThread.all<{ text: string }>(threadId, mark, threadId, mark))
      store.afterCommit(() => {
        for (const folder of folders) named.add(folder)
        if (removed.push(threadId) > 1) return
        setImmediate(() => removeUnused().catch(report))
      })
    },
    ofNobody: () => void removeLongUnused().catch(report),
  }
}
