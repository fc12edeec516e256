/*
 * Turns the composer's options into rows and pages for `AddMenuSurface`, which decides how they
 * are displayed. Direct actions and switches become rows, and larger groups become pages with
 * their own menus. A row appears only if its control or callback is given. The state of the
 * switches belongs to the caller, except for memory, whose setting is read from the host that
 * `machineKey` leads to.
 */
import {
  Brain,
  FlaskConical,
  ListChecks,
  MessageCircleQuestion,
  Paperclip,
  Server,
  SlidersHorizontal,
  Wrench,
} from 'lucide-react'
import { use } from 'react'
import type { SessionAction } from '../../agents/session/ProviderSessionControls.tsx'
import { t } from '../../frame/text/t.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'
import { openSettingsOf } from '../../settings/openSettingsOf.ts'
import { crewScopeOf } from '../../thread-pane/crews/useCrewsForScope.ts'
import {
  type BuiltinAgentToolToggle,
  COMPUTER_USE_DESCRIPTOR,
  COMPUTER_USE_SCOPE,
} from '../builtinAgentTools.ts'
import { ReturnFocusContext } from '../controls/focusPrompt.ts'
import type { ToggleControl } from '../types.ts'
import { type AddMenuPage, AddMenuSurface } from './AddMenuSurface.tsx'
import type { McpServerToggle } from './buildMcpServerToggles.ts'
import { InfoTip } from './InfoTip.tsx'
import { mcpMenuCaptions, McpServersMenu } from './McpServersMenu.tsx'
import { MemoryMenu } from './MemoryMenu.tsx'
import { ActionRow, MenuPage, SwitchRow } from './menuRows.tsx'

/**
 * The caller owns `enabled`. A switch here only reports the wanted state through `onToggle`.
 */
type Switchable = { enabled: boolean; onToggle?: (isOn: boolean) => void }

export type BuiltInToolToggle = Switchable & { descriptor: BuiltinAgentToolToggle }

export type ComposerAddMenuProps = {
  /**
   * Files can be attached only if this is true and `onPickFiles` is given as well.
   */
  showFileOption?: boolean
  onPickFiles?: () => void
  planControl?: ToggleControl
  onOpenSideChat?: () => void
  experiment?: Switchable & { isDisabled?: boolean }
  sessionActions?: readonly SessionAction[]
  /** The built-in tools. */
  mcpServers?: readonly BuiltInToolToggle[]
  /** The names that plugins give to these tools, by tool id. */
  pluginLabels?: Readonly<Record<string, string>>
  /**
   * If `visible` is false, the tool is neither listed nor counted, even if it is enabled.
   */
  computerUse?: Switchable & { visible: boolean }
  customMcpServers?: readonly McpServerToggle[]
  /** Shows tools and servers, but doesn't let the user change them. */
  readOnly?: boolean
  /**
   * Used only together with `readOnly`, on the page of the tools. The page of the servers receives
   * both values and applies them itself.
   */
  readOnlyCaption?: string
  threadId?: string
  /** Identifies the machine on which the agent runs. */
  machineKey: string
}

/**
 * The menu with what the user can add to the next message, and with the agent's tools, MCP servers and
 * memory.
 */
export function ComposerAddMenu(props: ComposerAddMenuProps) {
  const {
    planControl: plan,
    experiment,
    onOpenSideChat,
    sessionActions = [],
    customMcpServers = [],
    readOnly = false,
  } = props
  const { machineKey } = props
  // Settings are stored per host, so the host is taken from the machine key. Opening the settings
  // further down uses the whole key.
  const hostKey = crewScopeOf(machineKey).host
  const isMemoryOn = useHostSetting(hostKey, 'memory').enabled
  // Combines both conditions in one value, so that the row and `hasRows` below can't disagree.
  const onPickFiles = props.showFileOption ? props.onPickFiles : undefined
  const returnFocus = use(ReturnFocusContext)
  function pickFiles(): void {
    onPickFiles?.()
    // The menu returns the focus only when it is dismissed, not when an action is selected, so
    // this action has to do it.
    returnFocus()
  }
  const tools = listTools(props)
  // Counts the switches that are on, as text for the row of the page: two of three give "2". Zero
  // becomes an empty text, so the row shows no number instead of "0".
  const countOn = (switches: readonly { enabled: boolean }[]) =>
    String(switches.filter(({ enabled }) => enabled).length || '')

  // Session actions and tools are left out if they are empty, which leaves `false` in the list
  // until it is filtered below. The pages for servers and memory are always there, so that the
  // user can reach their settings even without any server. In read-only mode the tools lose their
  // `onToggle` but still show their state.
  const pages: (AddMenuPage | false)[] = [
    sessionActions.length > 0 && {
      id: 'session-actions',
      icon: <SlidersHorizontal />,
      label: t('Session actions'),
      content: <SessionActionsMenu actions={sessionActions} />,
    },
    tools.length > 0 && {
      id: 'tools',
      icon: <Wrench />,
      label: t('Tools'),
      value: countOn(tools),
      content: (
        <MenuPage
          label={t('Tools')}
          caption={readOnly ? mcpMenuCaptions(true, props.readOnlyCaption).caption : undefined}
        >
          {tools.map(({ id, descriptor: { icon: Icon, label, enabledTitle }, enabled, onToggle }) => (
            <SwitchRow
              key={id}
              id={id}
              icon={<Icon />}
              label={props.pluginLabels?.[id] ?? t(label)}
              tip={<InfoTip text={t(enabledTitle)} />}
              isOn={enabled}
              onToggle={readOnly ? undefined : onToggle}
            />
          ))}
        </MenuPage>
      ),
    },
    {
      id: 'mcp-servers',
      icon: <Server />,
      label: t('MCP servers'),
      value: countOn(customMcpServers),
      content: (
        <McpServersMenu
          servers={customMcpServers}
          readOnly={readOnly}
          readOnlyCaption={props.readOnlyCaption}
          onManage={() => openSettingsOf(machineKey, 'mcpServers')}
        />
      ),
    },
    {
      id: 'memory',
      icon: <Brain />,
      label: t('Memory'),
      value: isMemoryOn ? t('On') : t('Off'),
      content: (
        <MemoryMenu
          threadId={props.threadId}
          hostKey={hostKey}
          onManage={() => openSettingsOf(machineKey, 'memory')}
        />
      ),
    },
  ]

  // `hasRows` has to name the same conditions as the rows below. A new row that is missing there
  // would have no separator after it if it were the only one.
  return (
    <AddMenuSurface
      pages={pages.filter((page) => page !== false)}
      hasRows={Boolean(onPickFiles ?? plan ?? onOpenSideChat ?? experiment)}
      rows={
        <>
          {onPickFiles && (
            <ActionRow id="files" icon={<Paperclip />} label={t('Attach files')} onAction={pickFiles} />
          )}
          {plan && (
            <SwitchRow
              id="plan"
              icon={<ListChecks />}
              label={t('Plan first')}
              isOn={plan.isSelected}
              isDisabled={plan.isDisabled}
              onToggle={plan.onChange}
            />
          )}
          {experiment && (
            <SwitchRow
              id="experiment"
              icon={<FlaskConical />}
              label={t('Experiment')}
              isOn={experiment.enabled}
              isDisabled={experiment.isDisabled}
              onToggle={experiment.onToggle}
            />
          )}
          {onOpenSideChat && (
            <ActionRow
              id="side-chat"
              icon={<MessageCircleQuestion />}
              label={t('Side chat')}
              onAction={onOpenSideChat}
            />
          )}
        </>
      }
    />
  )
}

/**
 * Each action is spread into the props of its row, so its fields must fit those of `ActionRow`.
 */
function SessionActionsMenu({ actions }: { actions: readonly SessionAction[] }) {
  return (
    <MenuPage label={t('Session actions')}>
      {actions.map((action) => (
        <ActionRow key={action.id} {...action} />
      ))}
    </MenuPage>
  )
}

/**
 * Brings both sources into one shape, with the id at the top level, where the rows use it as key
 * and to look up plugin labels. Computer use comes last and takes its descriptor from a constant,
 * because its prop carries only the state.
 */
function listTools({ mcpServers = [], computerUse }: ComposerAddMenuProps) {
  return [
    ...mcpServers.map((tool) => ({ ...tool, id: tool.descriptor.id })),
    ...(computerUse?.visible
      ? [{ ...computerUse, id: COMPUTER_USE_SCOPE, descriptor: COMPUTER_USE_DESCRIPTOR }]
      : []),
  ]
}
