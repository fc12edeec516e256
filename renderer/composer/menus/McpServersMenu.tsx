/*
 * Shows MCP servers as a menu page: one switch per server, then a sign-in row for each server that
 * needs one and, if the caller passes a handler, a row for managing them. The switches arrive
 * ready-made from the caller, while the sign-in rows come from a hook that watches the same
 * servers.
 */
import { LogIn, Server, Settings2 } from 'lucide-react'
import { t } from '../../frame/text/t.ts'
import type { McpServerToggle } from './buildMcpServerToggles.ts'
import { ActionRow, MenuPage, SwitchRow } from './menuRows.tsx'
import { useMcpSignInEntries } from './useMcpSignInEntries.ts'

type Props = {
  servers: readonly McpServerToggle[]
  readOnly: boolean
  readOnlyCaption?: string
  onManage?: () => void
}

export function McpServersMenu({ servers, readOnly, readOnlyCaption, onManage }: Props) {
  // A hook can't be skipped, so read-only mode passes an empty list instead, which yields no
  // sign-in rows.
  const signIns = useMcpSignInEntries(readOnly ? [] : servers)
  const { caption, emptyNote } = mcpMenuCaptions(readOnly, readOnlyCaption)
  return (
    <MenuPage label={t('MCP servers')} emptyNote={servers.length === 0 && emptyNote} caption={caption}>
      {servers.map(({ id, name, enabled, onToggle }) => (
        <SwitchRow
          key={id}
          id={id}
          icon={<Server />}
          label={name}
          isOn={enabled}
          onToggle={readOnly ? undefined : onToggle}
        />
      ))}
      {signIns.map(({ id, name, busy, signIn }) => (
        <ActionRow
          key={id}
          id={`sign-in:${id}`}
          icon={<LogIn />}
          label={t('Sign in to {name}', { name })}
          isBusy={busy}
          staysOpen
          onAction={signIn}
        />
      ))}
      {onManage && (
        <ActionRow id="manage" icon={<Settings2 />} label={t('Manage MCP servers')} onAction={onManage} />
      )}
    </MenuPage>
  )
}

/**
 * `readOnlyCaption` only replaces the default caption of read-only mode and is ignored otherwise.
 * The empty note doesn't depend on it.
 */
export function mcpMenuCaptions(
  readOnly: boolean,
  readOnlyCaption?: string,
): { caption: string; emptyNote: string } {
  return readOnly
    ? {
        caption: readOnlyCaption ?? t('Changes in the settings take effect with your next message.'),
        emptyNote: t('No MCP servers are in use.'),
      }
    : {
        caption: t('New threads use the servers that are turned on.'),
        emptyNote: t('No MCP servers are configured.'),
      }
}
