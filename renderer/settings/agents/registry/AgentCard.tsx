/*
 * Provides the parts that the cards of built-in and registry agents have in common. AgentCard only
 * arranges what it gets, so its callers decide about the footer and the buttons. CardSignIn has
 * behaviour of its own: it picks the statuses that lack a sign-in and starts the sign-in through
 * the pending actions that the page shares among its cards.
 */
import { Check, ExternalLink, LogIn } from 'lucide-react'
import type { ReactNode } from 'react'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { openExternalWithToast } from '../../../runtime/values/links.ts'
import { SettingsBadge } from '../../../frame/controls/SettingsForm.tsx'
import { AgentActionButtonGroup } from '../actions/AgentActionButtonGroup.tsx'
import { signIn, signInNote } from '../actions/signInActions.ts'
import { type PendingActions, signInSubject } from '../actions/usePendingActions.ts'
import type { MachineHost } from '../host/useMachineHost.ts'
import { WarningNote } from '../machines/machineNotices.tsx'
import { rowSignInMethods } from '../page/signIn/signInRules.ts'

/** What the page passes to each of its cards. */
export type CardContext = { host: MachineHost; actions: PendingActions }

type Props = {
  icon: ReactNode
  isInstalled: boolean
  title: string
  tags: readonly string[]
  description: string
  footer: ReactNode
  /** The card's buttons. */
  children: ReactNode
}

/**
 * Renders a list item, so it belongs in a list such as the one in CardList. The title is also the
 * item's accessible name. The tags serve as React keys, so the tags of one card must differ from
 * each other.
 */
export function AgentCard({ icon, isInstalled, title, tags, description, footer, children }: Props) {
  return (
    <li aria-label={title} className="flex gap-3 py-3">
      <span className={`mt-0.5 flex h-5 shrink-0 ${isInstalled ? '' : 'opacity-60'}`}>{icon}</span>
      <div className="flex min-w-0 flex-1 flex-wrap items-start justify-between gap-x-4 gap-y-2">
        <div className="min-w-0 flex-1 basis-48 space-y-0.5">
          <div className="flex flex-wrap items-center gap-x-1.5">
            <h3 className="min-w-0 text-sm font-medium wrap-anywhere">{title}</h3>
            {tags.map((tag) => (
              <SettingsBadge key={tag}>{tag}</SettingsBadge>
            ))}
          </div>
          <p className="line-clamp-2 text-sm wrap-anywhere text-muted">{description}</p>
          <div className="flex flex-wrap items-center gap-x-3 text-xs text-muted">{footer}</div>
        </div>
        <div className="flex flex-wrap items-center gap-2">{children}</div>
      </div>
    </li>
  )
}

export function InstalledMark() {
  return (
    <span className="flex h-control items-center gap-1 text-xs text-muted">
      <Check aria-hidden className="size-3.5 text-success" />
      {t('Installed')}
    </span>
  )
}

/** Links to a web page. The addresses come from a registry, so other protocols are refused. */
export function LinkButton({ url, children }: { url: string | undefined; children: string }) {
  if (!url || !/^https?:\/\//i.test(url)) return null
  return (
    <Button
      size="sm"
      variant="ghost"
      className="-mx-1.5 px-1.5 text-xs font-normal text-muted"
      onPress={() => openExternalWithToast(url)}
    >
      {children}
      <ExternalLink aria-hidden className="size-3" />
    </Button>
  )
}

/**
 * Reacts only to the state "missing", so an agent with any other or no authState gets no warning.
 * The warning appears once, followed by a button group for each agent concerned.
 */
export function CardSignIn({ host, actions, statuses }: CardContext & { statuses: readonly AgentStatus[] }) {
  const missing = statuses.filter(({ authState }) => authState === 'missing')
  if (missing.length === 0) return null
  return (
    <>
      <WarningNote>{t('Sign-in required')}</WarningNote>
      {missing.map((status) => {
        // Derived from the kind, so that two agents on one card have separate pending labels and
        // distinct React keys.
        const subject = signInSubject(status.kind)
        // Offers just the first method, to keep the card small. The slice gives an empty list if
        // there is no method, so the map below needs no check for undefined.
        const ways = rowSignInMethods(status, [], host.workspaceIsClientDevice).slice(0, 1)
        return (
          <AgentActionButtonGroup
            key={subject}
            actions={ways.map((method) => ({
              id: method.id,
              label: t('Sign in'),
              run: () => actions.run(subject, signInNote(host, method), () => signIn(host, status, method)),
            }))}
            icon={<LogIn aria-hidden />}
            label={t('Sign in')}
            pendingLabel={actions.noteOf(subject)}
            isDisabled={!host.isOnline}
          />
        )
      })}
    </>
  )
}
