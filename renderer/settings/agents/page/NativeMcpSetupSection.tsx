/*
 * Lists the MCP servers that can be written into an agent's own configuration and applies the
 * chosen changes through the host. The loaded setup carries a revision, which is sent back with a
 * change so that the host can refuse one that is based on an outdated read. A success replaces the
 * setup with the host's answer, a failure shows the error and reads the setup again. The selection
 * exists only in this component and is emptied in both cases.
 */
import { Checkbox } from '@heroui/react/checkbox'
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { ProcedureResult } from '../../../contracts/procedures/catalogue.ts'
import type { AgentEnvironment } from '../../../contracts/records/agents/agentEnvironment.ts'
import { withMembership } from '../../../contracts/settings/collections.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { useAgentHostAdapter } from '../host/agentHostContext.tsx'
import { WarningNote } from '../machines/machineNotices.tsx'

type Setup = ProcedureResult<'getNativeMcpSetup'>

/**
 * Writes MCP servers into the agent's own configuration. Renders nothing if the host doesn't support that for
 * the agent.
 */
export function NativeMcpSetupSection({ agentKind, env }: { agentKind: string; env: AgentEnvironment }) {
  const { key, callProcedure, isOnline } = useAgentHostAdapter()
  const [selected, setSelected] = useState<readonly string[]>([])
  const [isApplying, setApplying] = useState(false)
  const [isOpen, setOpen] = useState(false)
  // The host's key, the agent and the environment identify what is loaded. While the host is
  // offline the subject is false instead.
  const {
    value: setup,
    error,
    reload,
    change,
  } = useLoaded(isOnline && [key, agentKind, env], () =>
    callProcedure('getNativeMcpSetup', { agentKind, env }),
  )
  // Also hides the section while no setup has been loaded yet. A failed read keeps it visible, so
  // that the user sees the error and can reload.
  if (error === undefined && !setup?.supported) return null

  // The selection is dropped first, because its ids belong to the previous read and may no longer
  // be among the candidates.
  function readAgain() {
    setSelected([])
    void reload()
  }
  // Additions and removals share this call, and each button fills one side: installing sends
  // apply(['docs'], []), removing sends apply([], ['Old']).
  async function apply(installIds: readonly string[], removeNames: string[]) {
    // Without a revision the host couldn't tell which state the change is based on, so nothing is
    // sent.
    if (!setup?.revision) return
    // While this is set, the checkboxes, the reload button and the remove buttons are disabled and
    // the install button is pending. That keeps a second change from being started with the same
    // revision.
    setApplying(true)
    try {
      const changed = await callProcedure('applyNativeMcpSetup', {
        agentKind,
        env,
        revision: setup.revision,
        installIds: [...installIds],
        removeNames,
      })
      setSelected([])
      // The answer is a complete setup with its own revision, so the next change can follow
      // without another read.
      change(changed)
      toast.success(t("The agent's configuration was changed."))
    } catch (error) {
      showFailure(error)
      // The agent's configuration file may have been changed by another program, so read it again.
      readAgain()
    }
    // Also reached after a failure, because the catch block handles the error. Without it the
    // controls would stay locked.
    setApplying(false)
  }

  return (
    <details
      open={isOpen}
      onToggle={({ currentTarget }) => setOpen(currentTarget.open)}
      className="space-y-2 text-sm"
    >
      <summary className="cursor-pointer rounded-md font-medium ring-focus outline-none focus-visible:ring-2">
        {t("MCP servers in the agent's own configuration")}
      </summary>
      <div className="flex items-center justify-between gap-4">
        <p className="text-xs text-muted">
          {t('Servers added there are also available when the agent runs outside Quorvane.')}
        </p>
        <IconButton label={t('Reload the configuration')} isDisabled={isApplying} onPress={readAgain}>
          <RefreshCw />
        </IconButton>
      </div>
      {setup?.configPath && <p className="font-mono text-xs wrap-anywhere text-muted">{setup.configPath}</p>}
      <FormError
        text={setup && error === undefined ? setup.issue : t("The agent's configuration couldn't be read.")}
      />
      {setup && !setup.issue && (
        <>
          {setup.candidates.map((candidate) => (
            <Checkbox
              key={candidate.id}
              isSelected={selected.includes(candidate.id)}
              isDisabled={isApplying || !candidate.eligible || candidate.conflict}
              onChange={(isChosen) => setSelected(withMembership(selected, candidate.id, isChosen))}
            >
              <Checkbox.Content>
                <Checkbox.Control>
                  <Checkbox.Indicator />
                </Checkbox.Control>
                <span>
                  {candidate.name}
                  <span className="block text-xs text-muted">{`${candidate.target} · ${describeCandidate(candidate)}`}</span>
                </span>
              </Checkbox.Content>
            </Checkbox>
          ))}
          {setup.candidates.length === 0 ? (
            <p className="text-xs text-muted">{t('There are no MCP servers to add.')}</p>
          ) : (
            <Button
              size="sm"
              variant="secondary"
              isDisabled={selected.length === 0}
              isPending={isApplying}
              onPress={() => apply(selected, [])}
            >
              {t('Install selected')}
            </Button>
          )}
          {setup.installedNames.map((name) => (
            <div key={name} className="flex items-center justify-between gap-4">
              {t('{name} · Installed', { name })}
              <Button
                size="sm"
                variant="ghost"
                aria-label={t('Remove {name}', { name })}
                isDisabled={isApplying}
                onPress={() => apply([], [name])}
              >
                {t('Remove')}
              </Button>
            </div>
          ))}
          {setup.modifiedNames.length > 0 && (
            <WarningNote>
              {t('Changed manually: {names}', { names: setup.modifiedNames.join(', ') })}
            </WarningNote>
          )}
        </>
      )}
    </details>
  )
}

/**
 * The order decides the text: a conflict wins over everything else, and the installed state is
 * mentioned only for a candidate that could be added. One with both conflict and installed set
 * reads "Changed manually".
 */
function describeCandidate({ conflict, eligible, installed }: Setup['candidates'][number]): string {
  if (conflict) return t('Changed manually')
  if (!eligible) return t("Can't be added there")
  return installed ? t('Installed') : t('Not installed')
}
