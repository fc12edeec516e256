import type { ProfileEnvironment } from '../../../../contracts/records/agents/agentProfile.ts'
import { SECRET_MASK } from '../../../../contracts/settings/agentSecrets.ts'

/** One row in the editor of a profile's variables. */
export type EnvironmentRow = {
  rowId: string
  key: string
  value: string
  sensitive: boolean
  /**
   * The name under which the host stores the secret value of this row. The host keeps that value as long as
   * the row is marked as sensitive.
   */
  storedAs?: string | undefined
  /** Whether the user is typing a new value in place of the masked one. */
  replacing: boolean
}

export type PresetVariables = {
  envRows: readonly Pick<EnvironmentRow, 'key' | 'value' | 'sensitive'>[]
  removeEnvKeys?: readonly string[]
  /** Other names under which the user may have stored the same credential. */
  credentialAliases?: Readonly<Record<string, readonly string[]>>
}

export function newEnvironmentRow(given: Partial<EnvironmentRow> = {}): EnvironmentRow {
  return { rowId: crypto.randomUUID(), key: '', value: '', sensitive: false, replacing: false, ...given }
}

export function environmentRowsFromProfile(environment: ProfileEnvironment = {}): EnvironmentRow[] {
  return Object.entries(environment).map(([key, { value, sensitive }]) =>
    newEnvironmentRow({
      rowId: key,
      key,
      sensitive,
      ...(sensitive && value ? { storedAs: key } : { value }),
    }),
  )
}

export function environmentPayloadFromRows(rows: readonly EnvironmentRow[]): ProfileEnvironment {
  return Object.fromEntries(
    rows
      .filter(({ key }) => key.trim() !== '')
      // An empty value means that the user hasn't typed a new secret, so keep the stored one. This doesn't
      // depend on `replacing`, which is also set while the field has the focus and is still empty.
      .map(({ key, value, sensitive, storedAs }) => [
        key.trim(),
        sensitive && storedAs && value === ''
          ? { value: SECRET_MASK, sensitive: true, storedAs }
          : { value, sensitive },
      ]),
  )
}

/** Finds the mistakes that would lose a value or make the host refuse the variables. */
export function findEnvironmentFault(rows: readonly EnvironmentRow[]): 'name' | 'duplicate' | undefined {
  const names = rows
    .filter(({ key, value, storedAs }) => key.trim() || value || storedAs)
    .map(({ key }) => key.trim())
  if (names.some((name) => !/^[A-Za-z_]\w*$/.test(name))) return 'name'
  return new Set(names).size < names.length ? 'duplicate' : undefined
}

export function looksSensitiveVariableName(name: string): boolean {
  return /(^|_)(KEY|TOKEN|SECRET|PASSWORD|AUTH)(_|$)/i.test(name.trim())
}

/** The variable with the address of the service to which Claude sends its keys. */
const SERVICE_ADDRESS = 'ANTHROPIC_BASE_URL'

/**
 * Puts the preset's variables first, and keeps the user's credential under the name that the preset uses for
 * it. Drops credentials that were entered for another service than the preset's.
 */
export function mergePresetEnvironmentRows(
  preset: PresetVariables,
  rows: readonly EnvironmentRow[],
  stored: ProfileEnvironment = {},
): EnvironmentRow[] {
  const { envRows, removeEnvKeys = [], credentialAliases = {} } = preset
  const byName = new Map(rows.map((row) => [row.key.trim(), row]))
  const service = serviceOf(envRows.find(({ key }) => key === SERVICE_ADDRESS)?.value)
  const isForService = ({ storedAs, value }: EnvironmentRow) => {
    // The user may have changed the address since they stored the credential.
    const isStored = storedAs !== undefined && value === ''
    const address = isStored ? stored[SERVICE_ADDRESS]?.value : byName.get(SERVICE_ADDRESS)?.value
    return serviceOf(address) === service
  }
  // The user may have selected another service's preset before, which has removed the stored credential from
  // the form, but not from the host.
  const storedByName = new Map(environmentRowsFromProfile(stored).map((row) => [row.key, row]))
  const merged = envRows.map(({ key, value, sensitive }): EnvironmentRow => {
    const names = [key, ...(credentialAliases[key] ?? [])]
    const credential =
      sensitive &&
      names
        .flatMap((name) => [byName.get(name), storedByName.get(name)])
        .find((row) => row && (row.value || row.storedAs) && isForService(row))
    if (credential) return { ...credential, key, sensitive }
    const found = names.map((name) => byName.get(name)).find(Boolean)
    if (!found || (sensitive && !isForService(found))) return newEnvironmentRow({ key, value, sensitive })
    return { ...found, value, sensitive, storedAs: undefined, replacing: false }
  })
  const gone = new Set([...envRows.map(({ key }) => key), ...removeEnvKeys])
  const isKept = (row: EnvironmentRow) =>
    !gone.has(row.key.trim()) &&
    !merged.some(({ rowId }) => rowId === row.rowId) &&
    (isForService(row) || !mayContainCredential(row))
  return [...merged, ...rows.filter(isKept)]
}

/** Whether Claude may send this variable's value to its service, as with `ANTHROPIC_CUSTOM_HEADERS`. */
const mayContainCredential = ({ key, sensitive }: EnvironmentRow) =>
  /^\s*ANTHROPIC_/.test(key) || (/^\s*CLAUDE_/.test(key) && (sensitive || looksSensitiveVariableName(key)))

/** Identifies the service at an address. Empty stands for that of Claude's maker, which is the default. */
const serviceOf = (address = '') => (URL.canParse(address) ? new URL(address).host : address)
