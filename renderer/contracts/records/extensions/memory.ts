import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'

/* What agents remember between threads. Hosts keep and merge it; clients only show and edit notes. */

const noteMembers = () => ({
  scope: z.enum(['global', 'project']),
  /** The project's id on the host that owns the memory, which this client may not know. */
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

/** A skill that the host proposes after it has seen the same need again and again. */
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

/** Of one thread. What an older host does not tell is absent. */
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
      /** None: there is nothing to undo. */
      lastDreamRunId: text.nullable(),
      lastDreamCounts: z.object({ promoted: count, suggested: count, retired: count }).nullable(),
      threadMode: z.enum(['learn', 'recall']),
    })
    .partial(),
)
export type MemoryStatus = z.infer<typeof MemoryStatusSchema>

/** All of a host's memory, in a form that only hosts read. */
const MemoryStateSchema = lazy(() => z.unknown())

export const MemoryCommandSchema = lazy(() => {
  /** By project id: how hosts recognise the same project on another machine. */
  const projectRepoKeys = z.record(nonEmpty, nonEmpty)
  const projectId = nonEmpty.optional()
  return z.discriminatedUnion('action', [
    z.object({ action: z.literal('entries'), projectId }),
    z.object({ action: z.literal('save'), entry: z.object({ id: nonEmpty.optional(), ...noteMembers() }) }),
    z.object({ action: z.literal('delete'), id: nonEmpty, projectId }),
    /** Goes through what was noted and keeps what proved useful. */
    z.object({ action: z.literal('dream') }),
    /** Brings back what the last of them changed. */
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
