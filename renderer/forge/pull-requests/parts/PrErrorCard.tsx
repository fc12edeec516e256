import { CircleAlert } from 'lucide-react'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { useRetryOnceReached } from '../../../frame/util/useRetryOnceReached.ts'

/** Shown in place of content that failed to load. Retries by itself once the host is reachable. */
export function PrErrorCard({ message, onRetry }: { message: string; onRetry: () => void }) {
  useRetryOnceReached(true, onRetry)
  return (
    <div role="alert" className="flex flex-col items-center gap-3 p-8 text-center text-sm">
      <CircleAlert aria-hidden className="size-6 text-danger" />
      <p className="max-w-md wrap-anywhere">{message}</p>
      <Button variant="secondary" onPress={onRetry}>
        {t('Try again')}
      </Button>
    </div>
  )
}
