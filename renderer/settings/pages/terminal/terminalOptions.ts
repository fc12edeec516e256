import type { SelectOption } from '../../../frame/controls/select/selectOption.ts'
import { t } from '../../../frame/text/t.ts'

type WindowsShell = { kind: 'pwsh' | 'powershell' | 'cmd'; path: string; version?: string }

/**
 * Returns the options for the Windows shell. `shells` is undefined until the host has reported them. A stored
 * path that no longer exists stays in the list, marked as missing.
 */
export function windowsShellChoice(
  shells: readonly WindowsShell[] | undefined,
  stored: string,
): { options: SelectOption[]; value: string } {
  if (!shells) return { options: [], value: '' }
  const options = shells.map((shell, index) => ({
    id: shell.path,
    label: shellLabel(shell, index === 0),
    detail: shell.path,
  }))
  const chosen =
    stored === 'auto' ? shells[0] : shells.find(({ path }) => path.toLowerCase() === stored.toLowerCase())
  if (chosen || stored === 'auto') return { options, value: chosen?.path ?? '' }
  return { options: [...options, { id: stored, label: t('Not found'), detail: stored }], value: stored }
}

function shellLabel({ kind, version = '7' }: WindowsShell, isFirst: boolean): string {
  if (kind !== 'pwsh') return kind === 'cmd' ? t('Command Prompt') : t('Windows PowerShell')
  return isFirst
    ? t('PowerShell {version} (recommended)', { version })
    : t('PowerShell {version}', { version })
}

export const fontOptionId = (family: string): string => (family ? `font:${family}` : 'default')
export const familyOfOption = (id: string): string => (id === 'default' ? '' : id.slice('font:'.length))

/** Returns the options for the font. `installed` is undefined while the machine's fonts are unknown. */
export function fontOptions(installed: readonly string[] | undefined, stored: string): SelectOption[] {
  const options: SelectOption[] = ['', ...(installed ?? [])].map((family) => ({
    id: fontOptionId(family),
    label: family || t('Default'),
  }))
  if (!stored || installed?.includes(stored)) return options
  const isInstalled = installed?.some((family) => family.toLowerCase() === stored.toLowerCase())
  const detail = installed ? t('Not installed') : t('May not be installed')
  return [...options, { id: fontOptionId(stored), label: stored, ...(!isInstalled && { detail }) }]
}
