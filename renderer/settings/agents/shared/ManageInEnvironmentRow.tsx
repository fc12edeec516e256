/*
 * Shows a settings row whose button opens a dialog about one installed environment of an agent.
 * The statuses are narrowed to installed environments, one of them is picked, and the caller's
 * children function renders the content for it. With several environments the dialog offers a
 * choice, with a single one it shows a label, and with none it asks for an installation. The error
 * check at the end doesn't depend on the row and also serves the plugin hook.
 */
import { type ReactNode, useState, Fragment } from 'react'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import {
  type AgentEnvironment,
  agentEnvironmentKey,
  agentStatusEnvironment,
} from '../../../contracts/records/agents/agentEnvironment.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { leavePage } from '../../../frame/controls/leavePage.ts'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { t } from '../../../frame/text/t.ts'
import { localEnvironmentLabel } from '../../../projects/machines/machineLabels.ts'
import { SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { useAgentHostAdapter } from '../host/agentHostContext.tsx'
import type { AgentPanelProps } from '../panels/agentPanelProps.ts'
import { Hint } from './panelParts.tsx'

type Props = Pick<AgentPanelProps, 'agentKind' | 'statuses'> & {
  title: string
  description: string
  /**
   * Renders the dialog's content. The content is remounted when the dialog opens, and when the host, agent or
   * environment changes.
   */
  children: (env: AgentEnvironment) => ReactNode
}

/** A row whose button opens a dialog about one of the environments in which an agent is installed. */
export function ManageInEnvironmentRow({ agentKind, statuses, title, description, children }: Props) {
  const host = useAgentHostAdapter()
  // The Done button closes the dialog through leavePage, the same module that PanelForm uses to
  // ask before unsaved input is lost.
  const [isOpen, setOpen] = useState(false)
  const [chosenKey, setChosenKey] = useState('native')
  const installed = statuses.filter((status) => status.installed).map(agentStatusEnvironment)
  // Statuses with the same environment key share one entry, so the size used below counts distinct
  // environments.
  const environments = new Map(installed.map((each) => [agentEnvironmentKey(each), each]))
  // The chosen key may have no entry, at first or after the statuses change. If 'native' isn't
  // installed, for example, the first installed environment is used. The result is undefined when
  // nothing is installed.
  const env = environments.get(chosenKey) ?? installed[0]
  return (
    <SettingsRow title={title} description={description}>
      <Button
        variant="secondary"
        aria-label={t('Manage: {title}', { title })}
        isDisabled={!host.isOnline}
        onPress={() => setOpen(true)}
      >
        {t('Manage')}
      </Button>
      <Modal
        isOpen={isOpen}
        onOpenChange={setOpen}
        size="lg"
        title={title}
        footer={
          <Button variant="secondary" onPress={() => leavePage(() => setOpen(false))}>
            {t('Done')}
          </Button>
        }
      >
        <div className="space-y-3 text-foreground">
          <Hint>{description}</Hint>
          {env && environments.size > 1 && (
            <Select
              aria-label={t('Environment')}
              options={[...environments].map(([id, each]) => ({ id, label: localEnvironmentLabel(each) }))}
              value={agentEnvironmentKey(env)}
              onChange={setChosenKey}
            />
          )}
          {env && environments.size === 1 && (
            <p className="text-xs">{env.kind === 'wsl' ? localEnvironmentLabel(env) : host.machineLabel}</p>
          )}
          {env ? (
            <Fragment key={`${host.key}:${agentKind}:${agentEnvironmentKey(env)}`}>{children(env)}</Fragment>
          ) : (
            <Hint>{t('Install the agent first.')}</Hint>
          )}
        </div>
      </Modal>
    </SettingsRow>
  )
}

/**
 * Whether the host doesn't support the request. Shown differently from other failures, because a retry
 * wouldn't help.
 */
export function isUnsupportedByHost(error: unknown): boolean {
  // Any value can be thrown, so it must be a record before its code is read.
  return isRecord(error) && error.code === 'not_found'
}
