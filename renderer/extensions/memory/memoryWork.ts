/*
 * Runs a sync, a tidy-up or the undoing of one through the host, and turns each outcome into the
 * one notice that the shared store holds. The caller passes `refresh`, which reloads what it
 * displays. The tidy-up and the undo await it before they announce success, while the sync
 * announces its result first. Errors from the work don't reach the caller: they are caught and
 * become an error notice.
 */
import * as z from 'zod'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { syncMemoryWithDetails } from './sync/syncMemory.ts'
import { type MemoryNotice, useMemorySyncStore } from './sync/useMemorySyncStore.ts'

/*
 * Operations on the agents' memories. They continue after the user leaves the settings page, which shows
 * their results as a notice.
 */

export async function syncMemoryNow(refresh: () => Promise<unknown>): Promise<void> {
  const { setNotice } = useMemorySyncStore.getState()
  setNotice(null)
  try {
    // The result appears while the reload is still running. If `refresh` then rejects, the catch
    // block replaces this notice with the error, although the sync itself went through.
    setNotice(describeSync(await syncMemoryWithDetails()))
    await refresh()
  } catch (error) {
    setNotice({ kind: 'error', text: translateErrorMessage(error) })
  }
}

/**
 * Builds up to three sentences. With `syncedHosts` 2, `changed` false and 'Attic' skipped, the
 * text is "Shared with 2 machines. There were no new memories. Not shared with Attic: memory or
 * sharing is off there.", and the kind is 'warning'.
 */
export function describeSync({
  onlineHosts,
  syncedHosts,
  changed,
  skippedDisabledHosts,
  failedHosts,
}: Awaited<ReturnType<typeof syncMemoryWithDetails>>): MemoryNotice {
  // Has to come first: without hosts, all parts below are empty, and the result would be a success
  // notice with no text.
  if (onlineHosts === 0) return { kind: 'info', text: t('No paired machine is online.') }
  const skipped = skippedDisabledHosts.join(', ')
  const failed = failedHosts.map(({ label, message }) => `${label} (${message})`).join(', ')
  const texts = [
    syncedHosts > 0 &&
      (changed
        ? t(
            '{syncedHosts, plural, one {Shared with one machine} other {Shared with # machines}}. There were new memories.',
            {
              syncedHosts,
            },
          )
        : t(
            '{syncedHosts, plural, one {Shared with one machine} other {Shared with # machines}}. There were no new memories.',
            {
              syncedHosts,
            },
          )),
    skipped && t('Not shared with {skipped}: memory or sharing is off there.', { skipped }),
    failed && t('Failed: {failed}.', { failed }),
  ]
  // `filter(Boolean)` drops the parts that are false or an empty string, so that no stray spaces
  // remain.
  return { kind: skipped || failed ? 'warning' : 'success', text: texts.filter(Boolean).join(' ') }
}

export async function runMemoryDream(refresh: () => Promise<unknown>): Promise<void> {
  const { setDreaming, setNotice } = useMemorySyncStore.getState()
  setDreaming(true)
  setNotice(null)
  try {
    const answer = await callHost('memoryCommand', { action: 'dream' })
    // An answer of another shape counts as one without a report, so it leads to the "nothing to
    // tidy up" text and not to an error.
    const { report } = z.object({ report: z.string().optional() }).catch({}).parse(answer)
    await refresh()
    setNotice({
      kind: 'success',
      text: report ? t('Tidied up: {report}.', { report }) : t('There was nothing to tidy up.'),
    })
  } catch (error) {
    setNotice({ kind: 'error', text: translateErrorMessage(error) })
    // Some memories may have been added before the failure. Reload, so that the user sees them and can undo
    // this.
    ignoreFailure(refresh())
  }
  // Reached after success and failure alike, because the catch block doesn't rethrow. This also
  // resets the store's start time.
  setDreaming(false)
}

export async function undoMemoryDream(refresh: () => Promise<unknown>): Promise<void> {
  const { setUndoing, setNotice } = useMemorySyncStore.getState()
  setUndoing(true)
  try {
    await callHost('memoryCommand', { action: 'undo' })
    await refresh()
    setNotice({ kind: 'success', text: t('Your memories were restored.') })
  } catch (error) {
    setNotice({ kind: 'error', text: translateErrorMessage(error) })
  }
  setUndoing(false)
}
