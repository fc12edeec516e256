import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'
import { ThreadSchema } from './thread.ts'
import { ThreadConfigSchema } from './threadConfig.ts'

/*
 * Moving a thread to another host. The source exports it as a package, the client transfers the package in
 * chunks, and the destination imports it as a new thread.
 */

/**
 * The commits that the destination's repository already has, so that the package doesn't need to contain
 * them. Clients pass this on without reading it.
 */
const haves = z.unknown()
const transfer = { transferId: nonEmpty }
const repoIdentities = lazy(() => z.array(z.unknown()))

export const ThreadTransferStepSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('describe'), threadId: nonEmpty }),
    z.object({ kind: z.literal('plan'), projectId: nonEmpty, repoIdentities }),
    z.object({ kind: z.literal('export'), ...transfer, threadId: nonEmpty, haves: haves.optional() }),
    z.object({
      kind: z.literal('read'),
      ...transfer,
      offset: count,
      length: z.int().positive(),
    }),
    z.object({
      kind: z.literal('commit'),
      ...transfer,
      threadId: nonEmpty,
      projectId: nonEmpty,
      byteLength: count,
      sha256: nonEmpty,
      agent: z.object({ kind: nonEmpty, config: ThreadConfigSchema }).optional(),
    }),
    z.object({ kind: z.literal('abort'), ...transfer }),
    z.object({ kind: z.literal('release'), ...transfer }),
  ]),
)
export type ThreadTransferStep = z.infer<typeof ThreadTransferStepSchema>

export const ThreadTransferAnswerSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.looseObject({
      kind: z.literal('describe'),
      source: z.looseObject({
        /** Why the thread can't move now, such as `busy`. */
        blocker: text.nullish(),
        git: z
          .looseObject({ repoIdentities, changedFiles: z.unknown().optional(), branch: text.optional() })
          .nullish(),
      }),
    }),
    z.looseObject({
      kind: z.literal('plan'),
      projects: z.array(z.looseObject({ projectId: nonEmpty })),
      haves: haves.optional(),
    }),
    z.looseObject({
      kind: z.literal('export'),
      byteLength: count,
      sha256: nonEmpty,
      summary: z.looseObject({}).optional(),
    }),
    /** `data` is a chunk of the exported thread in base64. */
    z.looseObject({ kind: z.literal('read'), offset: count, data: text }),
    z.looseObject({
      kind: z.literal('commit'),
      thread: ThreadSchema,
      branch: text.nullish(),
      branchRenamed: flag.optional(),
    }),
    z.looseObject({ kind: z.literal('abort') }),
    z.looseObject({ kind: z.literal('release') }),
  ]),
)
export type ThreadTransferAnswer = z.infer<typeof ThreadTransferAnswerSchema>
export type ThreadTransferAnswerTo<Step extends ThreadTransferStep> = Extract<
  ThreadTransferAnswer,
  { kind: Step['kind'] }
>

/** How many bytes of the package the destination has received so far. */
export const ThreadTransferReceiptSchema = lazy(() => z.looseObject({ received: count }))
