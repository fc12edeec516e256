import * as z from 'zod'
import { flag, lazy, text, textUnits } from '../../kit.ts'

/*
 * Some agents have tools that the client doesn't know. For these, the host describes where an item's payload
 * or text streams contain the header and the sections to show. If the header must be computed, the
 * description names the parts that the host has to read for it.
 */

/** The path to a value in an item: object keys and list indexes. */
export const ProjectionPathSchema = lazy(() =>
  z.array(z.union([textUnits(0, 128), z.int().min(0).max(1_000_000)])).max(12),
)
export type ProjectionPath = z.infer<typeof ProjectionPathSchema>

const place = () => ({ root: z.enum(['payload', 'streams']), path: ProjectionPathSchema })

/** Where to find a text, and how to convert the value found there into text. */
export const ProjectionSourceSchema = lazy(() =>
  z.object({
    ...place(),
    format: z.enum(['value', 'json', 'text-list', 'terminal']),
    accept: z.enum(['string', 'non-string', 'scalar', 'object']).optional(),
    /** If `format` is `text-list`, the value is a list. This is the path from each element to its text. */
    eachPath: ProjectionPathSchema.optional(),
  }),
)
export type ProjectionSource = z.infer<typeof ProjectionSourceSchema>

/** Where to find a text to show: one source, or a list of which the first with a non-empty text is used. */
export const ProjectionSourceChoiceSchema = lazy(() =>
  z.union([
    ProjectionSourceSchema,
    z.object({ firstNonempty: z.array(ProjectionSourceSchema).min(1).max(8) }),
  ]),
)
export type ProjectionSourceChoice = z.infer<typeof ProjectionSourceChoiceSchema>

export const PresentationLabelSchema = lazy(() =>
  z.enum(['run', 'edit', 'create', 'delete', 'search', 'view']),
)
export type PresentationLabel = z.infer<typeof PresentationLabelSchema>

export const PresentationSectionSchema = lazy(() =>
  z.object({
    kind: z.enum(['code', 'terminal', 'markdown']),
    label: z.enum(['args', 'result', 'output', 'command', 'changes', 'content', 'error']).optional(),
    prefix: textUnits(0, 16).optional(),
    onlyLanguage: z.enum(['plain', 'json', 'diff']).optional(),
    replaceFollowing: flag.optional(),
    source: ProjectionSourceChoiceSchema,
  }),
)
export type PresentationSection = z.infer<typeof PresentationSectionSchema>

/** How much data a host reads at most to show a tool call. These limits are the same for all agents. */
const limits = () => ({
  maxItems: z.literal(32),
  maxInputBytes: z.literal(4 * 1024 * 1024),
  maxDepth: z.literal(64),
  maxNodes: z.literal(16_384),
  inputs: z.array(z.object(place())).max(32),
})

const conditional = <Version extends number>(version: Version) =>
  z.object({
    version: z.literal(version),
    ...limits(),
    conditions: z
      .array(
        z.object({
          ...place(),
          values: z
            .array(z.union([textUnits(0, 512), flag]))
            .min(1)
            .max(64),
        }),
      )
      .min(1)
      .max(8),
  })

export const ToolPresentationSchema = lazy(() =>
  z.object({
    header: z
      .object({
        label: PresentationLabelSchema.optional(),
        labelChoice: z
          .object({
            source: ProjectionSourceChoiceSchema,
            labels: z.record(textUnits(0, 64), PresentationLabelSchema),
          })
          .optional(),
        source: ProjectionSourceChoiceSchema,
        path: flag.optional(),
        context: ProjectionSourceChoiceSchema.optional(),
      })
      .optional(),
    sections: z.array(PresentationSectionSchema).max(8),
    headerProjection: z.object({ version: z.literal([1, 2]), ...limits() }).optional(),
    workflowProjection: conditional(3).optional(),
    workflowViewProjection: conditional(4).optional(),
    bodyProjection: conditional(5).optional(),
    mediaSources: z.array(z.object(place())).max(4).optional(),
  }),
)
export type ToolPresentation = z.infer<typeof ToolPresentationSchema>

export const ItemTypePresentationSchema = lazy(() =>
  z.object({
    version: z.literal(1),
    itemTypes: z
      .array(z.object({ itemType: textUnits(1, 64), presentation: ToolPresentationSchema }))
      .max(16),
  }),
)
export type ItemTypePresentation = z.infer<typeof ItemTypePresentationSchema>

/**
 * Describes how to show an agent's tools. Newer hosts may send descriptions that this client can't interpret,
 * so any object is valid.
 */
export const ToolPresentationManifestSchema = lazy(() =>
  z.union([ItemTypePresentationSchema, z.record(text, z.unknown())]),
)
export type ToolPresentationManifest = z.infer<typeof ToolPresentationManifestSchema>
