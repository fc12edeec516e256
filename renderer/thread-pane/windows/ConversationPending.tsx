import { Button } from '../../frame/controls/Button.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'

/** Placeholder for a conversation that is still loading, or the reason why it can't be shown. */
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
