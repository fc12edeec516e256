/*
 * Small visual marks for the rows of a crew: a colored role label, a dot for unsaved differences
 * and a lock for read-only helpers. They hold no state and depend only on their props.
 */
import { Lock } from 'lucide-react'
import type { CrewRole } from '../../../contracts/records/threads/threadConfig.ts'
import { t } from '../../../frame/text/t.ts'
import { crewRoleTone, type CrewTone } from './crewTemplates.ts'
import { crewRoleLabel } from './crewTexts.ts'

/**
 * The `Record` type forces an entry for each tone, so a new `CrewTone` doesn't compile until it
 * has a style. Keep the class names written out in full, since Tailwind finds them by scanning the
 * source text.
 */
const TONES: Record<CrewTone, string> = {
  lead: 'bg-accent/13 text-[color-mix(in_oklab,var(--accent)_70%,var(--foreground))]',
  builder:
    'bg-(--project-icon-teal)/13 text-[color-mix(in_oklab,var(--project-icon-teal)_75%,var(--foreground))]',
  reviewer:
    'bg-(--project-icon-pink)/13 text-[color-mix(in_oklab,var(--project-icon-pink)_75%,var(--foreground))]',
  scout:
    'bg-(--project-icon-amber)/13 text-[color-mix(in_oklab,var(--project-icon-amber)_75%,var(--foreground))]',
  custom: 'bg-default-soft text-foreground',
}

/** A label with the name of a helper's role, or "Lead" if `role` is undefined. */
export function CrewRoleBadge({ role, wide = true }: { role?: CrewRole; wide?: boolean }) {
  // Without a role, `crewRoleTone` below also returns `lead`, so text and color agree.
  const label = role ? crewRoleLabel(role) : t('Lead')
  return (
    <span
      title={label}
      className={`shrink-0 truncate rounded-sm px-1.5 py-0.5 text-center text-2xs font-medium ${wide ? 'w-20' : 'max-w-28'} ${TONES[crewRoleTone(role)]}`}
    >
      {label}
    </span>
  )
}

/** A dot for members of a crew that differ from its saved version. Otherwise, keeps the space empty. */
export function CrewEditedMark({ isEdited }: { isEdited: boolean }) {
  const label = t('Differs from the saved crew')
  // Has the same size as the dot, so the row doesn't shift when a member becomes edited.
  if (!isEdited) return <span className="size-1.5 shrink-0" />
  return (
    <span role="img" aria-label={label} title={label} className="size-1.5 shrink-0 rounded-full bg-accent" />
  )
}

/**
 * The icon has no text, so the wrapper carries the name for screen readers and the tooltip.
 */
export function CrewReadOnlyMark() {
  return (
    <span role="img" aria-label={t('Read-only')} title={t('Read-only')} className="shrink-0 text-muted">
      <Lock className="size-3" />
    </span>
  )
}
