import { readdir, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { attachmentPlace, attachmentsFolder, attachmentsMark, threadFolder } from '../files/attachments.ts'
import type { HostContext } from '../hostContext.ts'

/**
 * Deletes the files that went along with the messages of a thread that is being removed. Each composer uploads them to a
 * folder of its own. Forks, and the candidates of an experiment, name the same files: these stay until the last is gone.
 */
export function createAttachmentRelease({ dataDir, store, log }: HostContext): (threadId: string) => void {
  const root = attachmentsFolder(dataDir)
  const mark = attachmentsMark(dataDir)
  // Messages that still wait for the agent stand in the thread's state.
  const ofThread = store.prepare(`
    SELECT payload AS text FROM items WHERE thread_id = ? AND type = 'user_message' AND instr(payload, ?)
    UNION ALL SELECT record FROM thread_states WHERE thread_id = ? AND instr(record, ?)`)
  const ofAll = store.prepare(`
    SELECT payload AS text FROM items WHERE type = 'user_message' AND instr(payload, ?)
    UNION ALL SELECT record FROM thread_states WHERE instr(record, ?)`)

  /** Of the threads that go together: to look through all conversations once for each would hold up the host. */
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
    // A new thread's first files lie with the draft of the same id.
    for (const ownerId of threadIds.flatMap((id) => [id, `draft-${id}`])) {
      const owner = threadFolder(dataDir, ownerId)
      const own = await readdir(owner).catch(() => [])
      for (const name of own) found.add(join(owner.slice(root.length + 1), name))
    }
    if (found.size === 0) return
    for (const used of foldersIn(ofAll.all<{ text: string }>(mark, mark))) found.delete(used)
    for (const folder of found) {
      await rm(join(root, folder), { recursive: true, force: true })
      await rmdir(join(root, dirname(folder))).catch(() => undefined) // Others lie there.
    }
  }

  return (threadId) => {
    const folders = foldersIn(ofThread.all<{ text: string }>(threadId, mark, threadId, mark))
    store.afterCommit(() => {
      for (const folder of folders) named.add(folder)
      if (removed.push(threadId) > 1) return
      setImmediate(() => removeUnused().catch((error: unknown) => log('threads', String(error))))
    })
  }
}
