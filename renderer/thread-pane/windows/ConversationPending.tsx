import { Button } from '../../frame/controls/Button.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'

/** Stands where a conversation will be, or says why it isn't there. */
export function ConversationPending({ error, retry }: { error?: string | undefined; retry?: () => void }) {
  return error ? (
    <div role="alert" className="grid h-full place-items-center">
      <EmptyState title={error}>
        <Button size="sm" variant="secondary" onPress={retry}>
          {t('Try again')}
        </Button>
      </EmptyState>
    </div>
  ) : (
    <div
      role="status"
      aria-label={t('Loading…')}
      className="appears-late grid h-full place-items-center text-muted"
    >
      <PixelLoader />
    </div>
  )
}
