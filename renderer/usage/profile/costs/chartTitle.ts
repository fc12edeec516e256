/*
 * Picks a chart's translated title by its metric and its time step.
 */
import { t } from '../../../frame/text/t.ts'

export function chartTitle(metric: 'cost' | 'tokens', byWeeks = false): string {
  if (metric === 'tokens') return byWeeks ? t('Tokens per week') : t('Tokens per day')
  return byWeeks ? t('Cost per week') : t('Cost per day')
}
