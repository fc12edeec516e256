import type { ProcedurePayload } from '../../../contracts/procedures/catalogue.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { withTimeLimit } from '../outcomes/withTimeLimit.ts'

/*
 * The state of a project's files at each message, kept by the host. None of these rejects: the agent must get its
 * message, whether or not its changes can be taken back later.
 */

/** Large repositories may need longer. By then the agent has the message, and the files may show its first changes. */
const CAPTURE_WAIT_MS = 5_000

/** Call before the agent may touch the files, and wait for it. */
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
 * Whoever has sent a message puts the phone away. The system then stops the page, or throws it away, and a message that
 * still waited would reach its agent hours later, or never.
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
