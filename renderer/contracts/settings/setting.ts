import type * as z from 'zod'

/**
 * What a client of another machine sees of a setting. It reads and changes the `shared` ones; the `optional` ones
 * too, where the host is new enough to have them; the `readOnly` ones it only reads.
 */
export type DesktopRole = 'shared' | 'optional' | 'readOnly'

interface SettingOptions<Role extends DesktopRole | undefined> {
  /** Where the settings pages show it: "<section>.<setting>". */
  anchor?: string
  /** The same for a group, by member. */
  memberAnchors?: Readonly<Record<string, string>>
  desktop?: Role
}

export interface Setting<Schema extends z.ZodType, Role extends DesktopRole | undefined> {
  schema: Schema
  default: z.output<Schema>
  anchor: string | undefined
  memberAnchors: Readonly<Record<string, string>> | undefined
  desktop: Role
}

/** One row of the settings table. */
export function setting<Schema extends z.ZodType, Role extends DesktopRole | undefined = undefined>(
  schema: Schema,
  defaultValue: z.output<Schema>,
  { anchor, memberAnchors, desktop }: SettingOptions<Role> = {},
): Setting<Schema, Role> {
  return { schema, default: defaultValue, anchor, memberAnchors, desktop: desktop as Role }
}
