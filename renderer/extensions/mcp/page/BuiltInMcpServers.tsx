import { Network, Settings2 } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import {
  BUILT_IN_MCP_SERVER_NAMES,
  BUILT_IN_MCP_TOOLS,
  type BuiltInMcpServerId,
} from '../../../contracts/records/extensions/builtInMcp.ts'
import type {
  DisabledBuiltInMcpServers,
  DisabledBuiltInMcpTools,
} from '../../../contracts/settings/builtInMcpSwitches.ts'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { Modal, type ModalProps } from '../../../frame/controls/Modal.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import { SettingsBadge, SettingsGroup } from '../../../frame/controls/SettingsForm.tsx'
import type { McpToolsDialogProps } from './McpToolsDialog.tsx'

type Settings = Pick<ModalProps, 'size'> & { title: string; actionLabel: string; content: ReactNode }

export type BuiltInMcpServersProps = {
  /** Whether this host provides what the server needs. */
  isOffered?: (id: BuiltInMcpServerId) => boolean
  disabledBuiltIns: DisabledBuiltInMcpServers
  disabledBuiltInTools?: DisabledBuiltInMcpTools
  onBuiltInDisabledChange: (id: BuiltInMcpServerId, isDisabled: boolean) => void
  onBuiltInToolEnabledChange: (id: BuiltInMcpServerId, tool: string, isEnabled: boolean) => void
  /** The names of the plugins that control a built-in server, by server id. */
  managedBuiltIns?: Readonly<Record<string, string>>
  builtInSettings?: Partial<Record<BuiltInMcpServerId, Settings>>
}

type BuiltIn = { id: BuiltInMcpServerId; label: Message; tools: readonly string[] }

/**
 * The built-in servers that a host can provide by itself. Omits those that need something else, such as the
 * user's own browser.
 */
const BUILT_INS: readonly BuiltIn[] = [
  { id: 'browser', label: msg('Browser'), tools: BUILT_IN_MCP_TOOLS.browser },
  {
    id: 'crossagents',
    label: msg('Crossagents'),
    tools: BUILT_IN_MCP_TOOLS.crossagents.filter((tool) => tool !== 'run_workflow'),
  },
  { id: 'app-controls', label: msg('Quorvane controls'), tools: BUILT_IN_MCP_TOOLS['app-controls'] },
]

export function matchingBuiltIns(
  query: string,
  { isOffered = () => true, managedBuiltIns = {}, builtInSettings = {} }: BuiltInMcpServersProps,
): readonly BuiltIn[] {
  return BUILT_INS.filter(({ id }) => isOffered(id)).filter(({ id, label, tools }) =>
    [
      BUILT_IN_MCP_SERVER_NAMES[id],
      t(label),
      describe(),
      builtInSettings[id]?.actionLabel,
      managedBuiltIns[id],
      ...tools,
    ]
      .join(' ')
      .toLowerCase()
      .includes(query),
  )
}

const describe = () => t('Comes with Quorvane.')

export function BuiltInMcpServers({
  servers,
  onViewTools,
  ...props
}: BuiltInMcpServersProps & {
  servers: readonly BuiltIn[]
  onViewTools: (dialog: Omit<McpToolsDialogProps, 'onClose'>) => void
}) {
  const { disabledBuiltIns, disabledBuiltInTools = {}, managedBuiltIns = {}, builtInSettings = {} } = props
  const [openSettingsId, setOpenSettingsId] = useState<BuiltInMcpServerId>()
  const openSettings = openSettingsId && builtInSettings[openSettingsId]
  const areAllManaged = matchingBuiltIns('', props).every(({ id }) => managedBuiltIns[id])
  return (
    <SettingsGroup
      title={areAllManaged ? t('Managed by plugins') : t('Built-in servers')}
      description={
        areAllManaged
          ? t('Your plugins decide when agents get these servers.')
          : t("Servers that are off here aren't given to any agent, even if a thread asks for them.")
      }
    >
      <ul className="divide-y divide-separator">
        {servers.map(({ id, label, tools }) => (
          <li
            key={id}
            data-built-in-mcp-server={id}
            aria-label={t(label)}
            className="flex flex-wrap items-start justify-between gap-x-4 gap-y-1 py-3"
          >
            <div className="flex min-w-0 flex-1 basis-64 gap-3">
              <Network aria-hidden className="mt-0.5 size-4 shrink-0 text-muted" />
              <div className="min-w-0 space-y-0.5">
                <div className="flex flex-wrap items-center gap-x-1.5">
                  <h3 className="text-sm font-medium">{t(label)}</h3>
                  <SettingsBadge>{BUILT_IN_MCP_SERVER_NAMES[id]}</SettingsBadge>
                  <SettingsBadge>{managedBuiltIns[id] ?? t('Built-in')}</SettingsBadge>
                </div>
                <p className="text-xs text-muted">{describe()}</p>
                <p className="flex gap-x-1.5 text-xs text-muted">
                  {disabledBuiltIns[id] && (
                    <>
                      {t('Off')}
                      <span aria-hidden>·</span>
                    </>
                  )}
                  <button
                    type="button"
                    className="rounded-sm underline decoration-dotted underline-offset-2 ring-focus outline-none hover:text-foreground focus-visible:ring-2"
                    onClick={() =>
                      onViewTools({
                        label: t(label),
                        tools,
                        disabledTools: disabledBuiltInTools[id] ?? [],
                        onToolEnabledChange: (tool, isEnabled) =>
                          props.onBuiltInToolEnabledChange(id, tool, isEnabled),
                      })
                    }
                  >
                    {t('{toolCount, plural, one {# tool} other {# tools}}', { toolCount: tools.length })}
                  </button>
                </p>
              </div>
            </div>
            <div className="flex items-center gap-1">
              {builtInSettings[id] && (
                <IconButton label={builtInSettings[id].actionLabel} onPress={() => setOpenSettingsId(id)}>
                  <Settings2 />
                </IconButton>
              )}
              {!managedBuiltIns[id] && (
                <SwitchLabel
                  aria-label={t(label)}
                  className="ms-1"
                  isSelected={!disabledBuiltIns[id]}
                  onChange={(isEnabled) => props.onBuiltInDisabledChange(id, !isEnabled)}
                />
              )}
            </div>
          </li>
        ))}
      </ul>
      {openSettings && (
        <Modal
          isOpen
          title={openSettings.title}
          {...(openSettings.size && { size: openSettings.size })}
          onOpenChange={() => setOpenSettingsId(undefined)}
        >
          {openSettings.content}
        </Modal>
      )}
    </SettingsGroup>
  )
}
