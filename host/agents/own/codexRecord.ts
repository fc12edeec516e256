import { open, readdir, realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { ContentBlock } from '@agentclientprotocol/sdk/unstable'
import type { AgentDefinition } from '../agentTable.ts'
import { codexHome } from '../setup/codexHome.ts'

const DAY_MS = 86_400_000
const TAIL_BYTES = 65_536
/**
 * How much of a record to read for the session's folder and the program that began it, which are at its
 * beginning.
 */
const HEAD_BYTES = 4096
const SESSION_ID = /([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.jsonl$/

/** Returns the last lines of Codex's record of a session, or none if there is no record. */
export async function readEndOfCodexRecord(
  definition: Pick<AgentDefinition, 'home' | 'env'>,
  sessionId: string,
): Promise<string[]> {
  const file = await findRecord(codexHome(definition), sessionId)
  return file ? readLastLines(file) : []
}

/** Whether Codex's model has read a message that was sent at this time. */
export async function hasCodexRead(
  definition: Pick<AgentDefinition, 'home' | 'env'>,
  sessionId: string,
  prompt: readonly ContentBlock[],
  sentAt: number,
): Promise<boolean> {
  const file = await findRecord(codexHome(definition), sessionId)
  const lines = file ? await readLinesSince(file, sentAt).catch(() => []) : []
  // Codex also records texts of its own as messages of the user, so look for the words of this one. Files
  // reach Codex as links.
  const texts = prompt.flatMap((block) => {
    if (block.type === 'text') return block.text
    return block.type === 'resource_link' ? `[@${block.name}](${block.uri})` : []
  })
  const items = texts.map((text) => `{"type":"input_text","text":${JSON.stringify(text)}`)
  return lines.some((line) => line.includes('"role":"user"') && items.some((item) => line.includes(item)))
}

type Begun = { cwd: string; since: number; taken: ReadonlySet<string>; writtenSince?: number }

/**
 * Returns the session that Codex's own interface is in after a turn that began at `turnAt`. After `/clear`,
 * `/new` or `/resume`, new turns are no longer in the record of the known session.
 */
export async function followCodexSession(
  definition: Pick<AgentDefinition, 'home' | 'env'>,
  known: string,
  { turnAt, ...begun }: Omit<Begun, 'writtenSince'> & { turnAt: number },
): Promise<string> {
  const home = codexHome(definition)
  const record = await findRecord(home, known)
  if (!record || (await stat(record)).mtimeMs >= turnAt) return known
  for (const id of await lastSpokenTo(home)) {
    const path = begun.taken.has(id) ? undefined : await findRecord(home, id)
    if (path && (await headOfRecord(path, { ...begun, writtenSince: turnAt }))) return id
  }
  return (await findCodexSession(definition, { ...begun, writtenSince: turnAt })) ?? known
}

/**
 * Finds the session that the user has begun in Codex's own interface, in this folder and after this time.
 * Sessions of other threads don't count.
 */
export async function findCodexSession(
  definition: Pick<AgentDefinition, 'home' | 'env'>,
  { cwd, since, taken, writtenSince = since }: Begun,
): Promise<string | undefined> {
  for (const path of await recordsOfDay(codexHome(definition), writtenSince)) {
    const id = SESSION_ID.exec(path)?.[1]
    if (!id || taken.has(id) || begunAt(id) < since) continue
    const head = await headOfRecord(path, { cwd, writtenSince })
    if (head?.includes('"originator":"codex-tui"')) return id
  }
  return undefined
}

/**
 * Returns the beginning of a session's record, if the session belongs to this folder and its record was
 * written after this time.
 */
async function headOfRecord(
  path: string,
  { cwd, writtenSince }: { cwd: string; writtenSince: number },
): Promise<string | undefined> {
  if ((await stat(path)).mtimeMs < writtenSince) return undefined
  const head = await readPart(path, 0, HEAD_BYTES)
  // Codex records the folder with its symbolic links resolved, so also look for that path.
  const folders = [cwd, await realpath(cwd).catch(() => cwd)]
  return folders.some((folder) => head.includes(`"cwd":${JSON.stringify(folder)}`)) ? head : undefined
}

/**
 * Returns the sessions to which the user wrote last in any interface of Codex, the newest first. They include
 * resumed sessions, which may have begun years ago. Empty if the user has disabled Codex's history.
 */
async function lastSpokenTo(home: string): Promise<string[]> {
  const lines = await readLastLines(join(home, 'history.jsonl')).catch(() => [])
  const ids = lines.flatMap((line) => /^\{"session_id":"([\da-f-]{36})"/.exec(line)?.[1] ?? [])
  return [...new Set(ids.reverse())]
}

async function findRecord(root: string, sessionId: string): Promise<string | undefined> {
  const records = await recordsOfDay(root, begunAt(sessionId))
  return records.find((path) => path.endsWith(`${sessionId}.jsonl`))
}

const begunAt = (sessionId: string) => Number.parseInt(sessionId.replaceAll('-', '').slice(0, 12), 16)

/**
 * Returns the records of sessions that began on this day. Also looks at the days before and after, because
 * the time zone of the folders' names is unknown.
 */
async function recordsOfDay(root: string, time: number): Promise<string[]> {
  if (Number.isNaN(new Date(time).getTime())) return []
  const folders = [0, -DAY_MS, DAY_MS].map((shift) =>
    join(root, 'sessions', ...new Date(time + shift).toISOString().slice(0, 10).split('-')),
  )
  const lists = folders.map(async (folder) =>
    (await readdir(folder).catch(() => [])).map((name) => join(folder, name)),
  )
  return (await Promise.all(lists)).flat()
}

/** Returns the lines that were added since this time. They can be long, because they include pictures. */
async function readLinesSince(path: string, time: number): Promise<string[]> {
  // Every line begins with its time, so the lines are in alphabetical order.
  const first = `{"timestamp":"${new Date(time).toISOString()}`
  const { size } = await stat(path)
  for (let length = TAIL_BYTES; ; length *= 8) {
    const lines = await readLastLines(path, length)
    const hasEarlier = lines[0] && lines[0] < first
    if (hasEarlier || length >= size) return lines.filter((line) => line >= first)
  }
}

export async function readLastLines(path: string, length = TAIL_BYTES): Promise<string[]> {
  const start = Math.max((await stat(path)).size - length, 0)
  const lines = (await readPart(path, start, length)).split('\n')
  // If reading began in the middle of the file, the first line is probably incomplete.
  return start > 0 ? lines.slice(1) : lines
}

async function readPart(path: string, start: number, length: number): Promise<string> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, start)
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await file.close()
  }
}
