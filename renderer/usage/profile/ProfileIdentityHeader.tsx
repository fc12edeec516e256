import type { ReactNode } from 'react'
import type { ProfileIdentity } from '../../contracts/records/usage/profile.ts'
import { t } from '../../frame/text/t.ts'
import { profileInitials } from '../statistics/formatters.ts'
import { Skeleton } from './Skeleton.tsx'

type Props = { identity: ProfileIdentity | undefined; actions?: ReactNode }

export function ProfileIdentityHeader({ identity, actions }: Props) {
  return (
    <header className="flex items-center gap-3">
      {identity ? (
        <>
          <ProfileAvatar name={identity.name} color={identity.avatarColor} className="size-10" />
          <div className="min-w-0 flex-1">
            <h1 className="truncate text-lg font-semibold">{identity.name}</h1>
            <p className="truncate text-xs text-muted">
              {[identity.handle && `@${identity.handle}`, identity.plan ?? t('Local')]
                .filter(Boolean)
                .join(' · ')}
            </p>
          </div>
        </>
      ) : (
        <>
          <Skeleton className="size-10 rounded-full!" />
          <div className="flex-1 space-y-2">
            <Skeleton className="h-4 w-36" />
            <Skeleton className="h-3 w-24" />
          </div>
        </>
      )}
      {actions}
    </header>
  )
}

/**
 * The user's initials on a colored background. The text must be large, because white isn't readable on these
 * colors otherwise. The color may come from another host, so never use it in `background`, which could load a
 * URL.
 */
export function ProfileAvatar({
  name,
  color,
  className,
}: {
  name: string
  color: string
  className: string
}) {
  return (
    <span
      aria-hidden
      style={{ backgroundColor: color }}
      className={`flex shrink-0 items-center justify-center rounded-full text-[1.1875rem] font-bold text-white ${className}`}
    >
      {profileInitials(name)}
    </span>
  )
}
