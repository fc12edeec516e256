/*
 * Describes the rows of the privacy page for the settings search, as data handed to defineRows.
 * Both crash rows pass the function offersCrashReports itself, not its result, so the answer is
 * worked out when isOffered is called, not when this module loads.
 */
import { offersCrashReports } from '../../../frame/telemetry/consent.ts'
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

export const PRIVACY_ROWS = defineRows('privacy', {
  productAnalytics: {
    title: msg('Usage data'),
    description: msg('Which features are used, without any text, names or paths.'),
    keywords: 'telemetry analytics',
  },
  crashReports: {
    title: msg('Crash reports'),
    description: msg('What went wrong, with paths, addresses and secrets removed.'),
    keywords: 'telemetry',
    isOffered: offersCrashReports,
  },
  nativeCrashDumps: {
    title: msg('Memory dumps of crashes'),
    description: msg('They help us find difficult bugs, but may contain some of your text.'),
    keywords: 'telemetry native',
    isOffered: offersCrashReports,
  },
})
