import { t } from '../../../frame/text/t.ts'
import type { CommandTitleLabels } from './renderCommandTitle.ts'

/** The words for what a command does, the same ones that tool calls use. */
export const commandTitleLabels: CommandTitleLabels = {
  label: (name) => {
    switch (name) {
      case 'check':
        return t('9td1Wl')
      case 'format-files':
        return t('Ejo0pu')
      case 'install-packages':
        return t('18bcUj')
      case 'list':
        return t('2BBAbc')
      case 'list-packages':
        return t('YYZnrb')
      case 'package-config':
        return t('8upEDH')
      case 'package-manager':
        return t('aBiWsz')
      // The text begins with the word "git".
      case 'git':
      case 'run':
        return t('3JjdaA')
      case 'search':
        return t('rvwgNb')
      case 'view':
        return t('cQlPDN')
    }
  },
  searchIn: (query, scope) => t('BqN2Gd', { query, scope }),
}
