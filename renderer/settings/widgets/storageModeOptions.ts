/*
 * Offers the storage modes, with labels translated at each call, not on import.
 */
import { t } from '../../frame/text/t.ts'

export const storageModeOptions = () =>
  [
    { id: 'global', label: t('In one shared folder') },
    { id: 'project-relative', label: t('Inside the project') },
  ] as const
