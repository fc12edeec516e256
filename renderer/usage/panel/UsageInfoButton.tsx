import { t } from '../../frame/text/t.ts'
import { InfoPopoverButton } from '../InfoPopoverButton.tsx'

export function UsageInfoButton({ className = 'size-7 min-w-7' }: { className?: string }) {
  return (
    <InfoPopoverButton label={t('About usage')} size="md" placement="bottom" className={className}>
      {t(
        'Usage is what this machine knows of its agents: the limits of their plans where they tell them, and what was used up here.',
      )}
    </InfoPopoverButton>
  )
}
