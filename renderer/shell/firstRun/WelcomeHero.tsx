/*
 * Draws the heading block of the welcome screen: an icon, the wordmark and one line of text. The
 * default icon adds its comet layer unless `intro` is false.
 */
import type { ReactNode } from 'react'
import { ProductMarkIcon } from '../../agents/icon/ProductMarkIcon.tsx'
import { ProductWordmark } from '../ProductWordmark.tsx'

/** The product's icon and name, with one line of text. */
export function WelcomeHero({
  icon = <WelcomeAppIcon />,
  children,
}: {
  /**
   * The default applies only to `undefined`, so passing `null` shows no icon.
   */
  icon?: ReactNode
  children: ReactNode
}) {
  return (
    <header className="flex max-w-md flex-col items-center gap-1 text-center">
      {icon}
      <h1 className="mt-3 text-2xl">
        <ProductWordmark />
      </h1>
      <p className="text-base text-muted">{children}</p>
    </header>
  )
}

export function WelcomeAppIcon({ intro = true }: { intro?: boolean }) {
  return (
    <div aria-hidden className="relative grid size-24 shrink-0 place-items-center">
      <div className="grid size-20 place-items-center rounded-full bg-content-fill">
        <ProductMarkIcon className="size-11" />
      </div>
      {intro && <div className="quorvane-planet quorvane-comet inset-0" />}
    </div>
  )
}

/**
 * The rings are positioned absolutely, so the parent must be positioned, or they would stretch
 * over a farther ancestor.
 */
export function Ripples({ className = '' }: { className?: string }) {
  return (
    <div className={`absolute inset-0 ${className}`}>
      <div className="quorvane-ripple" />
      <div className="quorvane-ripple" />
      <div className="quorvane-ripple" />
    </div>
  )
}
