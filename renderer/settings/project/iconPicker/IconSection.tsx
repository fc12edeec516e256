/*
 * Wraps icons or swatches in a labelled group with an optional heading, in eight columns unless
 * the caller passes another layout.
 */
import type { ReactNode } from 'react'
import { SETTINGS_HEADING_CLASS } from '../../../frame/controls/SettingsForm.tsx'

export function IconSection({
  title,
  className = 'grid grid-cols-8 justify-items-center gap-y-1',
  children,
}: {
  title?: string | undefined
  className?: string
  children: ReactNode
}) {
  return (
    <div role="group" aria-label={title}>
      {title && <p className={`mb-1 ${SETTINGS_HEADING_CLASS}`}>{title}</p>}
      <div className={className}>{children}</div>
    </div>
  )
}
