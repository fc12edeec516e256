/*
 * Turns the updater's untyped messages into calls on the update store, and shows a toast for
 * errors. The schema decides by the type field which other fields a message must have, so each
 * case below can use them without checks.
 */
import * as z from 'zod'
import { lazy } from '../../contracts/kit.ts'
import { t } from '../../frame/text/t.ts'
import { translateMessageKey } from '../../frame/text/translateMessageKey.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useAppUpdateProgressStore } from './useAppUpdateProgressStore.ts'

const AppUpdateStatusSchema = lazy(() =>
  z.discriminatedUnion('type', [
    z.object({ type: z.literal(['checking', 'update-not-available']) }),
    z.object({ type: z.literal(['update-available', 'downloaded']), version: z.string() }),
    z.object({
      type: z.literal('downloading'),
      percent: z.number(),
      transferred: z.number(),
      total: z.number(),
      bytesPerSecond: z.number(),
    }),
    z.object({ type: z.literal('error'), message: z.string(), messageKey: z.string().optional() }),
  ]),
)

/** Applies a message of the desktop shell's updater. Unknown kinds are ignored. */
export function applyAppUpdateStatus(message: unknown, notify = true): void {
  // A message that doesn't fit leaves data undefined. The switch then matches no case, and the
  // store stays as it was.
  const status = AppUpdateStatusSchema.safeParse(message).data
  const progress = useAppUpdateProgressStore.getState()
  switch (status?.type) {
    case 'checking':
      return progress.setChecking()
    case 'update-available':
      return progress.beginUpdateDownload(status.version)
    case 'update-not-available':
      return progress.setNotAvailable()
    case 'downloading':
      // The whole status goes along, as it holds the byte counts and the speed.
      return progress.setDownloading(status.percent, status)
    case 'downloaded':
      return progress.setDownloaded(status.version)
    case 'error': {
      // A missing or empty key falls back to the plain message.
      const detail = status.messageKey ? translateMessageKey(status.messageKey) : status.message
      progress.setError(detail)
      // With notify off, the error still reaches the store.
      if (notify) toast.danger(t('update.error', { detail }))
    }
  }
}
