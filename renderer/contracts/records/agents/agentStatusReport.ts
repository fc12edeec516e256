import * as z from 'zod'
import { flag, lazy, text } from '../../kit.ts'
import { AgentStatusSchema } from './agentStatus.ts'
import { SlashCommandEntrySchema } from './capabilities.ts'

/** The agents of a paired host. On every platform, `windows` contains those outside WSL. */
export const AgentStatusReportSchema = lazy(() =>
  z.looseObject({
    windows: z.array(AgentStatusSchema),
    wsl: z.array(AgentStatusSchema).default([]),
    /** Whether the host is still looking for agents, so that more may follow. */
    detecting: flag.optional(),
    updatedAt: z.union([text, z.number()]).optional(),
  }),
)
export type AgentStatusReport = z.infer<typeof AgentStatusReportSchema>

export const SlashCommandReportSchema = lazy(() =>
  z.looseObject({ commands: z.array(SlashCommandEntrySchema) }),
)
export type SlashCommandReport = z.infer<typeof SlashCommandReportSchema>
