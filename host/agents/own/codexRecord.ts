import { open, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { AgentDefinition } from '../agentTable.ts'
import { codexHome } from '../setup/codexHome.ts'

const DAY_MS = 86_400_000
const TAIL_BYTES = 65_536

/** The last lines of what Codex writes down of a session. None when there is no such record. */
export async function readEndOfCodexRecord(
  definition: Pick<AgentDefinition, 'home' | 'env'>,
  sessionId: string,
): Promise<string[]> {
  const file = await findRecord(codexHome(definition), sessionId)
  return file ? readLastLines(file) : []
}

/** In a folder for the day on which the session began, which its id tells. */
async function findRecord(root: string, sessionId: string): Promise<string | undefined> {
  const begunAt = Number.parseInt(sessionId.replaceAll('-', '').slice(0, 12), 16)
  // Whichever zone the day was told in.
  for (const shift of [0, -DAY_MS, DAY_MS]) {
    const day = new Date(begunAt + shift)
    if (Number.isNaN(day.getTime())) return undefined
    const folder = join(root, 'sessions', ...day.toISOString().slice(0, 10).split('-'))
    const name = (await readdir(folder).catch(() => [])).find((each) => each.endsWith(`${sessionId}.jsonl`))
    if (name) return join(folder, name)
  }
  return undefined
}

async function readLastLines(path: string): Promise<string[]> {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    const start = Math.max(size - TAIL_BYTES, 0)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(TAIL_BYTES), 0, TAIL_BYTES, start)
    const lines = buffer.toString('utf8', 0, bytesRead).split('\n')
    // The first one may lack its beginning.
    return start > 0 ? lines.slice(1) : lines
  } finally {
    await file.close()
  }
}
