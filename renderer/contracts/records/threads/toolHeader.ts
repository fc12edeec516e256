import * as z from 'zod'
import { flag, lazy, nonEmpty, textUnits } from '../../kit.ts'

/*
 * Headers and bodies that a host computes for the tool calls in a timeline. Each is identified by the hash of
 * the input from which it was computed. The version in a request selects the kind: 1 command header, 2 MCP
 * tool header, 3 workflow header, 4 workflow view, 5 body.
 */

const short = lazy(() => textUnits(0, 512))
const long = lazy(() => textUnits(0, 4096))
const body = lazy(() => textUnits(0, 1024 * 1024))
const positive = lazy(() => z.int().positive())

export const InputDigestSchema = lazy(() => z.string().regex(/^[0-9a-f]{64}$/))

export const ToolHeaderRequestSchema = lazy(() =>
  z.object({
    version: z.literal([1, 2, 3, 4, 5]),
    items: z
      .array(z.object({ itemId: textUnits(1, 512), inputDigest: InputDigestSchema }))
      .min(1)
      .max(32),
  }),
)
export type ToolHeaderRequest = z.infer<typeof ToolHeaderRequestSchema>

export const CommandTitleSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({
      kind: z.literal('label'),
      label: z.enum([
        'check',
        'format-files',
        'git',
        'install-packages',
        'list',
        'list-packages',
        'package-config',
        'package-manager',
        'run',
        'search',
      ]),
      text: long.optional(),
    }),
    z.object({ kind: z.literal('view'), text: long, lines: short.optional() }),
    z.object({
      kind: z.literal('search'),
      query: long,
      scope: long.optional(),
      additionalPatterns: positive.optional(),
    }),
  ]),
)
export type CommandTitle = z.infer<typeof CommandTitleSchema>

/** Describes what a shell command does, as its header in the timeline. */
export const CommandHeaderSchema = lazy(() =>
  z.object({
    kind: z.enum(['check', 'command', 'git', 'install', 'list', 'package', 'search', 'view']),
    title: CommandTitleSchema,
    path: z.object({ path: long, filePath: flag.optional() }).optional(),
    /** Number of actions in the command that the title doesn't mention. */
    additionalActions: positive.optional(),
  }),
)
export type CommandHeader = z.infer<typeof CommandHeaderSchema>

const WorkflowViewSchema = lazy(() => {
  const agents = z
    .array(z.object({ label: long, phaseTitle: short.optional(), model: short.optional() }))
    .max(1024)
  return z.object({
    description: long.optional(),
    phases: z.array(z.object({ title: short, detail: long.optional() })).max(256),
    plannedAgents: agents,
    liveAgents: agents,
    runId: short.optional(),
    transcriptDir: long.optional(),
  })
})

export const ToolDisplayBodySchema = lazy(() =>
  z.object({
    blocks: z
      .array(
        z.discriminatedUnion('kind', [
          z.object({ kind: z.literal('markdown'), text: body }),
          z.object({ kind: z.literal('code'), text: body, language: z.enum(['plain', 'json']) }),
          z.object({
            kind: z.literal('disclosure-list'),
            label: z.literal('results'),
            countLabel: long,
            rows: z
              .array(
                z.object({
                  title: body.optional(),
                  summary: body,
                  detail: body.optional(),
                  fields: z
                    .array(z.object({ label: body, text: body, kind: z.enum(['text', 'code']) }))
                    .max(4096),
                }),
              )
              .max(4096),
          }),
        ]),
      )
      .max(8),
  }),
)
export type ToolDisplayBody = z.infer<typeof ToolDisplayBodySchema>

/**
 * The host's answer to a request, in the same version. For each requested item, it contains the header or
 * body, or the reason why there is none.
 */
export const ToolHeaderResultSchema = lazy(() => {
  const unavailable = z.object({
    status: z.literal('unavailable'),
    itemId: nonEmpty,
    reason: z.enum(['missing', 'changed', 'unsupported', 'too_large']),
  })
  const answer = <Version extends number, Content extends z.core.$ZodLooseShape>(
    version: Version,
    content: Content,
  ) => {
    const ready = z.object({
      status: z.literal('ready'),
      itemId: nonEmpty,
      inputDigest: InputDigestSchema,
      ...content,
    })
    return z.object({
      version: z.literal(version),
      items: z.array(z.discriminatedUnion('status', [ready, unavailable])).max(32),
    })
  }
  return z.discriminatedUnion('version', [
    answer(1, {
      header: z.object({
        command: CommandHeaderSchema,
        failed: flag,
        durationMs: z.number().nonnegative().optional(),
      }),
    }),
    answer(2, {
      header: z.object({ tool: z.object({ kind: z.literal('mcp'), title: long }), failed: flag }),
    }),
    answer(3, {
      header: z.object({
        workflow: z.object({
          runId: textUnits(1, 512),
          transcriptDir: textUnits(1, 4096),
          summary: long.optional(),
          name: short.optional(),
        }),
      }),
    }),
    answer(4, { header: z.object({ workflowView: WorkflowViewSchema }) }),
    answer(5, { body: ToolDisplayBodySchema }),
  ])
})
export type ToolHeaderResult = z.infer<typeof ToolHeaderResultSchema>
