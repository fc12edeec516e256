/*
 * Renders a link whose click is cancelled and passed to the host as `openExternal`, so the window
 * itself doesn't navigate; a rejected call is reported by `showFailure`.
 */
import type { ReactNode } from 'react'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { callHost } from '../../../runtime/bridge.ts'

export function ExternalLink({
  href,
  className,
  children,
}: {
  href: string
  className?: string
  children: ReactNode
}) {
  return (
    <a
      href={href}
      target="_blank"
      rel="noreferrer"
      className={className}
      onClick={(event) => {
        event.preventDefault()
        callHost('openExternal', href).catch(showFailure)
      }}
    >
      {children}
    </a>
  )
}
