import * as z from 'zod'
import { flag, text } from '../kit.ts'
import { parseMachineKey } from '../helpers/machineKey.ts'

/** Whether a list is shared by all machines of a host or separate for each. */
const ScopeModeSchema = z.enum(['synced', 'per-machine'])
export type MachineScopeMode = z.infer<typeof ScopeModeSchema>

export const MachineScopeModesSchema = z.object({
  providerOrder: ScopeModeSchema.default('synced'),
  hiddenModels: ScopeModeSchema.default('synced'),
  disabledAgents: ScopeModeSchema.default('synced'),
})
export type MachineScopeModes = z.infer<typeof MachineScopeModesSchema>

/** The settings of one agent by key. A value is the state of a switch or a chosen text. */
export const AgentSettingsSchema = z.record(text, z.union([flag, text]))
export type AgentSettings = z.infer<typeof AgentSettingsSchema>

export const MachineOverridesSchema = z.object({
  providerOrder: z.array(text).optional(),
  hiddenModels: z.record(text, z.array(text)).optional(),
  disabledAgents: z.array(text).optional(),
  agentSettings: z.record(text, AgentSettingsSchema).optional(),
})
export type MachineOverrides = z.infer<typeof MachineOverridesSchema>

export const MachineKeySchema = z
  .string()
  .refine((key) => parseMachineKey(key) !== undefined, 'Invalid machine key')

export const MachineSettingsSchema = z.record(MachineKeySchema, MachineOverridesSchema)

export function providerOrderForMachine(
  settings: {
    providerOrder: readonly string[]
    machineScopeModes: Pick<MachineScopeModes, 'providerOrder'>
    machineSettings: Readonly<Record<string, MachineOverrides>>
  },
  machineKey: string,
): readonly string[] {
  const own =
    settings.machineScopeModes.providerOrder === 'per-machine'
      ? settings.machineSettings[machineKey]?.providerOrder
      : undefined
  return own ?? settings.providerOrder
}
