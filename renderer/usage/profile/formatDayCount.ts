/*
 * Turns a day count into translated text in the right plural form.
 */
import { t } from '../../frame/text/t.ts'

export const formatDayCount = (days: number): string =>
  t('{days, plural, one {# day} other {# days}}', { days })
