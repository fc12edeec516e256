import { parseWslUncPath } from '../../contracts/helpers/wslPath.ts'
import { t } from '../../frame/text/t.ts'
import { type RuntimeChoice, withoutTrailingSeparators } from '../locations.ts'

const MAX_NAME_LENGTH = 255

/**
 * Returns the reason why a name isn't valid for a folder. Checks the rules of all systems, because a project
 * may move to another one.
 */
export function validateProjectName(typed: string): string | undefined {
  const name = typed.trim()
  if (name === '') return t('Enter a project name.')
  if (name === '.' || name === '..') return t("That name isn't allowed.")
  if (/[/\\:*?"<>|]/.test(name)) return t('A name can\'t contain / \\ : * ? " < > or |.')
  return name.length > MAX_NAME_LENGTH ? t('That name is too long.') : undefined
}

export function validateParentFolder(folder: string, choice: RuntimeChoice): string | undefined {
  if (folder.trim() === '') return t('Choose a parent folder.')
  const isInWsl = parseWslUncPath(folder) !== undefined
  if (choice.kind === 'wsl' && !isInWsl) {
    return t('Choose a folder inside {distro} (a \\\\wsl.localhost path).', { distro: choice.distro })
  }
  if (choice.kind === 'native' && isInWsl) {
    return t('That folder is inside WSL. Switch the runtime to that distro, or pick a native folder.')
  }
  return undefined
}

export function projectNameFromRepo(nameWithOwner: string): string {
  return nameWithOwner.slice(nameWithOwner.lastIndexOf('/') + 1).replace(/\.git$/i, '')
}

export function projectNameFromCloneSource(source: string): string {
  const [address = ''] = source.trim().split(/[?#]/)
  const segments = withoutTrailingSeparators(address.replace(/\.git$/i, '')).split(/[/:\\]/)
  return segments.at(-1) ?? ''
}
