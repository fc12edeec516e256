import { useState } from 'react'
import type { PrAuthor } from '../../../contracts/records/git/pullRequest.ts'
import { useImageAddress } from '../../../timeline/media/foreignImages.ts'

const SIZES = { xs: 'size-4 text-[0.5625rem]', sm: 'size-5 text-2xs', md: 'size-6 text-xs' }

/**
 * A person's picture, or the first letter of their name. Hidden from screen readers, because the name is next
 * to it.
 */
export function PrAuthorAvatar({
  author: { login, avatarUrl },
  size = 'sm',
}: {
  author: PrAuthor
  size?: keyof typeof SIZES
}) {
  const [brokenUrl, setBrokenUrl] = useState<string>()
  const { src } = useImageAddress(avatarUrl ?? '')
  const className = `shrink-0 rounded-full ${SIZES[size]}`
  if (src && src !== brokenUrl)
    return <img src={src} alt="" className={className} onError={() => setBrokenUrl(src)} />
  return (
    <span aria-hidden className={`grid place-items-center bg-default font-medium text-muted ${className}`}>
      {(login[0] ?? '?').toUpperCase()}
    </span>
  )
}
