import type * as z from 'zod'

/**
 * What a client on another machine can do with a setting. It can read and change `shared` settings, and also
 * `optional` ones if the host is new enough to have them. It can only read `readOnly` ones.
 */
export type DesktopRole = 'shared' | 'optional' | 'readOnly'

interface SettingOptions<Role extends DesktopRole | undefined> {
  /** Where the setting is on the settings pages, as "<section>.<setting>". */
  anchor?: string
  /** Where each member of a settings group is on the settings pages, as "<section>.<setting>". */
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

/** Defines one row of the settings table. */
export function setting<Schema extends z.ZodType, Role extends DesktopRole | undefined = undefined>(
  schema: Schema,
  defaultValue: z.output<Schema>,
  { anchor, memberAnchors, desktop }: SettingOptions<Role> = {},
): Setting<Schema, Role> {
  return { schema, default: defaultValue, anchor, memberAnchors, desktop: desktop as Role }
}
