/*
 * Maps each crash kind to a function, so that t runs when a title is requested, not when the
 * module loads.
 */
import { t } from '../frame/text/t.ts'
import type { CrashKind } from './crashReport.ts'

export const CRASH_TITLES: Record<CrashKind, () => string> = {
  bootstrap: () => t("Quorvane couldn't start"),
  render: () => t("Quorvane couldn't show this page"),
  'unhandled-rejection': () => t('An operation failed unexpectedly'),
  uncaught: () => t('Quorvane ran into an unexpected error'),
}
