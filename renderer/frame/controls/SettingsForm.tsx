import type { ReactNode } from 'react'

type PageProps = {
  /** Set it if search results link to the page as a whole. */
  anchorId?: string | undefined
  title: ReactNode
  /** Set it if a phone's header names the section, but not this page. */
  isTitleShownOnPhones?: boolean
  description?: ReactNode
  /** Shown at the end of the title's line. */
  actions?: ReactNode
  /** Pass an empty string if the page sets the spacing of its rows itself. */
  bodyClassName?: string
  children?: ReactNode
}

export function SettingsPage({
  anchorId,
  title,
  isTitleShownOnPhones = false,
  description,
  actions,
  bodyClassName = 'space-y-4',
  children,
}: PageProps) {
  return (
    <div {...anchorProps(anchorId)} className="settings-page mx-auto min-h-full w-full max-w-180">
      <div
        className={`settings-page__header flex items-center justify-between gap-4 ${description ? 'mb-2' : 'mb-6'}`}
      >
        <h1
          className={`settings-page__title min-w-0 text-xl font-semibold ${isTitleShownOnPhones ? 'settings-page__title--own' : ''}`}
        >
          {title}
        </h1>
        {actions && <div className="settings-page__actions flex shrink-0 items-center gap-2">{actions}</div>}
      </div>
      {description && <p className="settings-page__description mb-6 text-sm text-muted">{description}</p>}
      <div className={`settings-page__content ${bodyClassName}`}>{children}</div>
    </div>
  )
}

export type SettingsRowProps = {
  /** "<section>.<setting>": the target of search results and links. */
  anchorId?: string | undefined
  title: ReactNode
  description?: ReactNode
  descriptionId?: string | undefined
  className?: string | undefined
  /** The control. It wraps below the text if both don't fit on one line. */
  children?: ReactNode
}

export function SettingsRow({
  anchorId,
  title,
  description,
  descriptionId,
  className = '',
  children,
}: SettingsRowProps) {
  return (
    <div
      {...anchorProps(anchorId)}
      className={`settings-row flex flex-wrap items-center justify-between gap-x-4 gap-y-2 ${className}`}
    >
      <div className="settings-row__text min-w-0 flex-1 basis-40">
        <p className="settings-row__title text-sm font-medium">{title}</p>
        <p id={descriptionId} className="settings-row__description text-xs text-muted">
          {description}
        </p>
      </div>
      {children}
    </div>
  )
}

/** Makes any element a target of search results and links. */
export const anchorProps = (anchorId: string | undefined) => ({
  id: anchorId,
  'data-settings-anchor': anchorId,
})

export const SETTINGS_HEADING_CLASS = 'text-xs font-medium text-muted'

type GroupProps = { title?: ReactNode; description?: ReactNode; className?: string; children: ReactNode }

/** Related rows under a small heading. */
export function SettingsGroup({ title, description, className = '', children }: GroupProps) {
  return (
    <section className={`space-y-4 border-separator not-first:border-t not-first:pt-4 ${className}`}>
      {title && (
        <div>
          <h2 className={SETTINGS_HEADING_CLASS}>{title}</h2>
          {description && <p className="mt-1 text-xs text-muted">{description}</p>}
        </div>
      )}
      {children}
    </section>
  )
}

export function SettingsBadge({ children }: { children: ReactNode }) {
  return (
    <span className="shrink-0 rounded-sm border border-border px-1 text-2xs font-medium text-muted">
      {children}
    </span>
  )
}
