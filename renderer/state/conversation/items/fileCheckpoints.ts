import { dropKey, setKey } from '../../app/recordKeys.ts'
import type { FileCheckpoint } from '../../../contracts/records/threads/fileCheckpoint.ts'
import type { ThreadRuntimeState } from './types.ts'

type CheckpointState = Pick<ThreadRuntimeState, 'fileCheckpointsByThread' | 'fileCheckpointTurnsByThread'>

/**
 * Stores checkpoints, which are snapshots of the project's files. `turns` contains those that were made at
 * the end of a turn. Checkpoints with a known commit are skipped.
 */
export function storeCheckpoints(
  state: CheckpointState,
  threadId: string,
  checkpoints: readonly FileCheckpoint[],
  turns: readonly FileCheckpoint[],
): CheckpointState {
  const heldCheckpoints = state.fileCheckpointsByThread[threadId] ?? {}
  const heldTurns = state.fileCheckpointTurnsByThread[threadId] ?? {}
  const newTurns = newRecords(heldTurns, turns)
  const newCheckpoints = [...newRecords(heldCheckpoints, checkpoints), ...newTurns]
  return {
    fileCheckpointsByThread: withRecords(state.fileCheckpointsByThread, threadId, newCheckpoints),
    fileCheckpointTurnsByThread: withRecords(state.fileCheckpointTurnsByThread, threadId, newTurns),
  }
}

/**
 * Call with all checkpoints (snapshots of the project's files) that the host has for a thread. Removes all
 * others, because the host can no longer restore them.
 */
export function replaceCheckpoints(
  state: CheckpointState,
  threadId: string,
  checkpoints: readonly FileCheckpoint[],
  turns: readonly FileCheckpoint[],
): CheckpointState {
  const kept = new Set([...checkpoints, ...turns].map(({ checkpointItemId }) => checkpointItemId))
  const { fileCheckpointsByThread: byThread, fileCheckpointTurnsByThread: turnsByThread } = state
  const isAllKept = Object.keys(byThread[threadId] ?? {}).every((itemId) => kept.has(itemId))
  const held = isAllKept
    ? state
    : {
        fileCheckpointsByThread: dropKey(byThread, threadId),
        fileCheckpointTurnsByThread: dropKey(turnsByThread, threadId),
      }
  return storeCheckpoints(held, threadId, checkpoints, turns)
}

type Records = Record<string, FileCheckpoint>

function newRecords(held: Records, records: readonly FileCheckpoint[]): FileCheckpoint[] {
  return records.filter(({ checkpointItemId, commit }) => held[checkpointItemId]?.commit !== commit)
}

function withRecords(
  byThread: Record<string, Records>,
  threadId: string,
  records: readonly FileCheckpoint[],
): Record<string, Records> {
  if (records.length === 0) return byThread
  const added = Object.fromEntries(records.map((record) => [record.checkpointItemId, record]))
  return setKey(byThread, threadId, { ...byThread[threadId], ...added })
}
