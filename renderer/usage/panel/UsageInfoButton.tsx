/*
 * An info button whose popover explains what the usage figures cover; callers can replace its size
 * classes, for example with a larger touch target.
 */
import { t } from '../../frame/text/t.ts'
import { InfoPopoverButton } from '../InfoPopoverButton.tsx'

export function UsageInfoButton({ className = 'size-7 min-w-7' }: { className?: string }) {
  return (
    <InfoPopoverButton label={t('About usage')} size="md" placement="bottom" className={className}>
      {t(
        'Usage shows what this machine knows about its agents: the limits of their plans, if they report them, and what was used here.',
      )}
    </InfoPopoverButton>
  )
}
