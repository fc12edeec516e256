import type { ProcedurePayload } from '../../../contracts/procedures/catalogue.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { withTimeLimit } from '../outcomes/withTimeLimit.ts'

/*
 * Checkpoints of a project's files at each message, stored by the host. These functions never reject, because
 * the agent must receive its message even if its changes can't be reverted later.
 */

/**
 * How long a message waits for the checkpoint of the project's files. If a large repository needs longer, the
 * message is sent without waiting, and the checkpoint may include the agent's first changes.
 */
const CAPTURE_WAIT_MS = 5_000

/** Stores a checkpoint of the project's files. Await this before the agent may change them. */
export function captureThreadFileCheckpoint(
  request: ProcedurePayload<'createFileCheckpoint'>,
): Promise<void> {
  async function capture() {
    const { checkpoint } = await callHost('createFileCheckpoint', request)
    useAppStore.getState().upsertThreadFileCheckpoint(request.threadId, checkpoint)
  }
  return quietly(() => unlessPageIsLeft(withTimeLimit(capture(), CAPTURE_WAIT_MS)))
}

/**
 * Waits for a checkpoint, but only until the page is hidden. Users put their phone away after sending, and
 * the system may then suspend or discard the page. A message that is still waiting would reach its agent
 * hours later, or never.
 */
async function unlessPageIsLeft(work: Promise<void>): Promise<void> {
  const page = globalThis.document as Document | undefined
  if (!page) return work
  const seen = new AbortController()
  const left = new Promise<void>((resolve) => {
    const look = () => page.visibilityState === 'hidden' && resolve()
    page.addEventListener('visibilitychange', look, { signal: seen.signal })
    look()
  })
  await Promise.race([work, left]).finally(() => seen.abort())
}

export function loadThreadFileCheckpoints(request: ProcedurePayload<'listFileCheckpoints'>): Promise<void> {
  return quietly(async () => {
    const { checkpoints, turns } = await callHost('listFileCheckpoints', request)
    useAppStore.getState().hydrateThreadFileCheckpoints(request.threadId, checkpoints, turns)
  })
}

export function finalizeThreadFileCheckpoint(
  request: ProcedurePayload<'finalizeFileCheckpoint'>,
): Promise<void> {
  return quietly(async () => {
    const { checkpoint } = await callHost('finalizeFileCheckpoint', request)
    useAppStore.getState().upsertThreadFileCheckpointTurn(request.threadId, checkpoint)
  })
}

async function quietly(work: () => Promise<void>): Promise<void> {
  await work().catch(() => undefined)
}
