import { Globe, LogOut, Pencil, RefreshCw, SquareTerminal, Trash2 } from 'lucide-react'
import type { McpServerConfig } from '../../../contracts/records/extensions/mcpServer.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { t } from '../../../frame/text/t.ts'
import { SettingsBadge } from '../../../frame/controls/SettingsForm.tsx'
import { formatArguments } from '../editor/argumentsText.ts'
import type { McpProbeState } from '../useMcpProbeStates.ts'
import { McpProbeStatusLine } from './McpProbeStatusLine.tsx'

type Props = {
  server: McpServerConfig
  scopeLabel: string
  signIn: { isSignedIn: boolean; isBusy: boolean; start: () => void; end: () => void }
  probeState: McpProbeState
  onProbe: () => void
  onViewTools: (tools: readonly string[]) => void
  onEnabledChange: (isEnabled: boolean) => void
  onEdit: () => void
  onDelete: () => void
}

/** Returns a short description that distinguishes a server from others. */
export function describeMcpTransport({ transport }: Pick<McpServerConfig, 'transport'>): string {
  return transport.type === 'stdio' ? formatArguments([transport.command, ...transport.args]) : transport.url
}

export function McpServerRow({ server, scopeLabel, signIn, probeState, onProbe, ...props }: Props) {
  const { name, transport, description, enabled } = server
  const isRemote = transport.type !== 'stdio'
  const isChecking = probeState.status === 'checking'
  const hasFailed = probeState.status === 'auth-required' || probeState.status === 'unavailable'
  const probeLabel = isChecking
    ? t('Checking {name}', { name })
    : hasFailed
      ? t('Check {name} again', { name })
      : t('Check {name}', { name })
  return (
    <li aria-label={name} className="flex flex-wrap items-start justify-between gap-x-4 gap-y-1 py-3">
      <div className="flex min-w-0 flex-1 basis-64 gap-3">
        <span aria-hidden className="mt-0.5 shrink-0 text-muted [&>svg]:size-4">
          {isRemote ? <Globe /> : <SquareTerminal />}
        </span>
        <div className="min-w-0 space-y-0.5">
          <div className="flex flex-wrap items-center gap-x-1.5">
            <h3 className="min-w-0 text-sm font-medium wrap-anywhere">{name}</h3>
            <SettingsBadge>{scopeLabel}</SettingsBadge>
            <SettingsBadge>{transport.type.toUpperCase()}</SettingsBadge>
          </div>
          <p className="truncate font-mono text-xs text-muted" title={describeMcpTransport(server)}>
            {describeMcpTransport(server)}
          </p>
          {description && <p className="text-xs wrap-anywhere text-muted">{description}</p>}
          <McpProbeStatusLine state={probeState} onViewTools={props.onViewTools} />
        </div>
      </div>
      <div className="flex items-center gap-1">
        {/* Offer the sign-in even if the server is listed as signed in, because the server may have ended the
            session. */}
        {isRemote && probeState.status === 'auth-required' && (
          <Button
            size="sm"
            variant="secondary"
            isDisabled={signIn.isBusy}
            isPending={signIn.isBusy}
            onPress={signIn.start}
          >
            {t('Sign in')}
          </Button>
        )}
        {signIn.isSignedIn && (
          <IconButton
            label={t('Sign out of {name}', { name })}
            isDisabled={signIn.isBusy}
            onPress={signIn.end}
          >
            <LogOut />
          </IconButton>
        )}
        <IconButton label={probeLabel} isDisabled={!enabled || isChecking} onPress={onProbe}>
          <RefreshCw className={isChecking ? 'animate-spin motion-reduce:animate-none' : ''} />
        </IconButton>
        <IconButton label={t('Edit {name}', { name })} onPress={props.onEdit}>
          <Pencil />
        </IconButton>
        <IconButton label={t('Delete {name}', { name })} onPress={props.onDelete}>
          <Trash2 className="text-danger" />
        </IconButton>
        <SwitchLabel
          aria-label={enabled ? t('Turn off {name}', { name }) : t('Turn on {name}', { name })}
          className="ms-1"
          isSelected={enabled}
          onChange={props.onEnabledChange}
        />
      </div>
    </li>
  )
}
