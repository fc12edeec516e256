/*
 * Asks whether to drop unsaved input, and resolves to true only on confirmation.
 */
import { t } from '../text/t.ts'
import { askToConfirm } from './askToConfirm.ts'

export const askToDiscard = (): Promise<boolean> =>
  askToConfirm({
    title: t('Discard changes'),
    body: t("What you entered here isn't saved."),
    confirmLabel: t('Discard'),
  })
