import { t } from '../../../../frame/text/t.ts'
import type { CommandTitleLabels } from './renderCommandTitle.ts'

/** Translated labels for what a command does. Tool calls use the same ones. */
export const commandTitleLabels: CommandTitleLabels = {
  label: (name) => {
    switch (name) {
      case 'check':
        return t('Check')
      case 'format-files':
        return t('Format files')
      case 'install-packages':
        return t('Install packages')
      case 'list':
        return t('List')
      case 'list-packages':
        return t('List packages')
      case 'package-config':
        return t('Package settings')
      case 'package-manager':
        return t('Package manager')
      // No special label is needed for git commands, because their text already begins with "git".
      case 'git':
      case 'run':
        return t('Run')
      case 'search':
        return t('Search')
      case 'view':
        return t('Read')
    }
  },
  searchIn: (query, scope) => t('Search for “{query}” in {scope}', { query, scope }),
}
