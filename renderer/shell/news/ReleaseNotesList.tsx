/*
 * Renders release notes that the caller passes in; nothing is loaded or stored here. Releases
 * appear in the given order, followed by the optional footer. Within a release, the changes are
 * regrouped by kind, in the order of `CHANGE_KIND_ORDER`, and each group takes its label, icon and
 * colour from `CHANGE_KIND_STYLES`.
 */
import type { ReactNode } from 'react'
import { i18n } from '../../frame/text/i18n.ts'
import { t } from '../../frame/text/t.ts'
import { CHANGE_KIND_STYLES } from './changeKinds.ts'
import { CHANGE_KIND_ORDER, type ChangelogRelease } from './changelog.ts'

export function ReleaseNotesList({
  releases,
  footer,
}: {
  releases: readonly ChangelogRelease[]
  footer?: ReactNode
}) {
  return (
    <div className="divide-y divide-separator text-sm text-foreground">
      {releases.map((release) => (
        <ReleaseNotesEntry key={release.version} release={release} />
      ))}
      {footer}
    </div>
  )
}

function ReleaseNotesEntry({ release }: { release: ChangelogRelease }) {
  return (
    <article className="flex flex-col gap-2 py-4 first:pt-0 last:pb-0">
      <header className="flex flex-wrap items-center gap-2">
        <h3 className="font-semibold">{release.title}</h3>
        <span className="rounded-sm bg-default-soft px-1.5 text-2xs">v{release.version}</span>
        <time className="ml-auto text-xs text-muted">{formatReleaseDate(release.date)}</time>
      </header>
      <p className="text-muted">{release.summary}</p>
      {CHANGE_KIND_ORDER.map((kind) => {
        const { label, Icon, tone } = CHANGE_KIND_STYLES[kind]
        // The filter keeps the given order within a kind. For changes that are fixed, added,
        // fixed, the addition comes first, then both fixes.
        const changes = release.changes.filter((change) => change.kind === kind)
        // A kind without changes gets no heading.
        if (changes.length === 0) return null
        return (
          <section key={kind}>
            <h4 className="mb-1 flex items-center gap-1.5 text-xs font-medium">
              <Icon aria-hidden className={`size-3.5 ${tone}`} />
              {t(label)}
            </h4>
            <ul className="list-disc pl-5 marker:text-muted">
              {changes.map((change, index) => (
                <li key={index}>
                  {change.label && <b className="font-semibold">{change.label} — </b>}
                  {change.text}
                </li>
              ))}
            </ul>
          </section>
        )
      })}
    </article>
  )
}

/** Shows the same day in every time zone. Text that isn't a date is shown as it is. */
function formatReleaseDate(date: string): string {
  // Without an offset, the text is read as midnight in the local time zone. A plain `2026-01-01`
  // would be read as midnight UTC, and appear as 31 December west of Greenwich.
  const day = new Date(`${date}T00:00:00`)
  return Number.isNaN(day.getTime()) ? date : day.toLocaleDateString(i18n.locale, { dateStyle: 'long' })
}
