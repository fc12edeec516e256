import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'

/* What agents remember across threads. Hosts store and merge the memory; clients only show and edit notes. */

const noteMembers = () => ({
  scope: z.enum(['global', 'project']),
  /** The project's id on the host that stores the note. This client may not have the project. */
  projectId: nonEmpty.nullish(),
  category: text,
  summary: text,
  body: text,
  polarity: text,
  pinned: flag,
  quote: text.optional(),
})

export const MemoryEntrySchema = lazy(() =>
  z.object({ id: nonEmpty, ...noteMembers(), lockedByUser: flag, updatedAt: text }),
)
export type MemoryEntry = z.infer<typeof MemoryEntrySchema>

/** A skill that the host suggests after it has seen the same need repeatedly. */
export const SkillSuggestionSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    name: nonEmpty,
    description: text,
    body: text,
    why: text,
    scope: text,
    availability: text,
    projectId: nonEmpty.optional(),
  }),
)
export type SkillSuggestion = z.infer<typeof SkillSuggestionSchema>

/**
 * The state of what agents on a host remember across threads, and whether the host learns from one thread.
 * Older hosts leave out some members.
 */
export const MemoryStatusSchema = lazy(() =>
  z
    .object({
      enabled: flag,
      learning: flag,
      syncEnabled: flag,
      captureTiming: text,
      pendingCandidates: count,
      entryCount: count,
      suggestionCount: count,
      lastDreamAt: text.nullable(),
      lastDreamSummary: text.nullable(),
      /** Identifies the last reorganization of the notes by an agent. Null if there is none to undo. */
      lastDreamRunId: text.nullable(),
      lastDreamCounts: z.object({ promoted: count, suggested: count, retired: count }).nullable(),
      threadMode: z.enum(['learn', 'recall']),
    })
    .partial(),
)
export type MemoryStatus = z.infer<typeof MemoryStatusSchema>

/** Everything that a host's agents remember across threads. Clients don't interpret it. */
const MemoryStateSchema = lazy(() => z.unknown())

export const MemoryCommandSchema = lazy(() => {
  /** Repository keys by project id. With them, hosts recognize the same project on another machine. */
  const projectRepoKeys = z.record(nonEmpty, nonEmpty)
  const projectId = nonEmpty.optional()
  return z.discriminatedUnion('action', [
    z.object({ action: z.literal('entries'), projectId }),
    z.object({ action: z.literal('save'), entry: z.object({ id: nonEmpty.optional(), ...noteMembers() }) }),
    z.object({ action: z.literal('delete'), id: nonEmpty, projectId }),
    /** Learns notes from the user's messages, merges duplicate notes and drops outdated ones. */
    z.object({ action: z.literal('dream') }),
    /** Reverts the last `dream`, which has reorganized the collected notes. */
    z.object({ action: z.literal('undo') }),
    z.object({ action: z.literal('status'), threadId: nonEmpty.optional() }),
    z.object({ action: z.literal('thread-mode'), threadId: nonEmpty, mode: z.enum(['learn', 'recall']) }),
    z.object({ action: z.literal('suggestions'), projectId }),
    z.object({
      action: z.literal('suggestion'),
      ...SkillSuggestionSchema.omit({ why: true }).shape,
      decision: z.enum(['approve', 'dismiss']),
    }),
    z.object({ action: z.literal('sync-export'), projectRepoKeys }),
    z.object({ action: z.literal('sync-merge'), state: MemoryStateSchema, projectRepoKeys }),
  ])
})
export type MemoryCommand = z.infer<typeof MemoryCommandSchema>
