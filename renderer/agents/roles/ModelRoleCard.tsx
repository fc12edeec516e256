import { type ReactNode, useEffect, useEffectEvent, useMemo, useRef } from 'react'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { PRACTICE_AGENT_KIND } from '../../contracts/records/agents/practiceAgentKind.ts'
import type { PresentationMode } from '../../contracts/records/threads/threadConfig.ts'
import { SegmentedTabs } from '../../frame/controls/SegmentedTabs.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { t } from '../../frame/text/t.ts'
import { SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import type { UtilityTaskSelectionEdit } from '../utilityTaskSelection.ts'
import { firstChoice, type ModelRoleChoice, type ModelRoleValues } from './modelRole.ts'
import { ModelRolePicker } from './ModelRolePicker.tsx'

export type ModelRoleCardProps = {
  heading: string
  description: string
  anchorId?: string
  defaultsHint?: string | undefined
  allowDisabled?: boolean
  requireOneShot?: boolean
  agentStatuses: readonly AgentStatus[]
  isReadOnly?: boolean
  values: ModelRoleValues
  resolve: (agent: AgentStatus, model: string, effort: string) => { model: string; effort: string }
  getCandidates: (statuses: readonly AgentStatus[], provider: string) => AgentStatus[]
  onConfigChange: (next: ModelRoleChoice, edit: UtilityTaskSelectionEdit) => void
  presentationMode?: PresentationMode | undefined
  extraControls?: ReactNode
}

type Mode = 'auto' | 'custom' | 'disabled'
const UNSET = { model: '', effort: '', fast: false }

/** Selects who does a small task: the most suitable agent, a certain agent and model, or nobody. */
export function ModelRoleCard(props: ModelRoleCardProps) {
  const {
    heading,
    agentStatuses,
    isReadOnly = false,
    requireOneShot,
    values,
    presentationMode,
    resolve,
    onConfigChange,
  } = props
  const { provider } = values
  const mode: Mode = provider === 'auto' || provider === 'disabled' ? provider : 'custom'
  const eligible = useMemo(
    () =>
      agentStatuses.filter(
        ({ installed, capabilities }) => installed && (!requireOneShot || capabilities.supportsOneShot),
      ),
    [agentStatuses, requireOneShot],
  )
  const chosen =
    mode === 'auto'
      ? props.getCandidates(agentStatuses, 'auto')[0]
      : eligible.find(({ kind }) => kind === provider)

  // An agent that could do this, but that only the user may choose for it.
  const unused = eligible.find(
    ({ kind }) => kind !== PRACTICE_AGENT_KIND && props.getCandidates(agentStatuses, kind).length > 0,
  )

  const isSignedOut = mode === 'custom' && chosen?.authState === 'missing'

  // Deselect an agent only if it can't do the task. An agent that isn't installed may come back, and one that
  // hasn't answered may still do so.
  const present = agentStatuses.find(({ kind, installed }) => installed && kind === provider)
  const isUnfit = mode === 'custom' && !chosen && present?.acpSessionEstablished !== undefined
  const reset = useEffectEvent(() => onConfigChange({ provider: 'auto', ...UNSET }, { kind: 'reset' }))
  const hasReset = useRef(false)
  useEffect(() => {
    // Deselect an unsuitable agent only once. If the host rejects the change, that agent is selected again,
    // and this effect would repeat endlessly.
    if (!isUnfit || isReadOnly || hasReset.current) return
    hasReset.current = true
    reset()
  }, [isUnfit, isReadOnly])

  function changeMode(next: Mode): void {
    if (isReadOnly || next === mode) return
    if (next !== 'custom') return onConfigChange({ provider: next, ...UNSET }, { kind: 'reset' })
    const first = firstChoice(agentStatuses, eligible, props.getCandidates)
    if (!first) return
    const { model, effort } = resolve(first, '', '')
    onConfigChange(
      { provider: first.kind, model, effort, fast: false },
      { kind: 'model', patch: { effort, fast: false } },
    )
  }

  const modes = [
    { id: 'auto', label: t('Auto'), disabled: isReadOnly },
    { id: 'custom', label: t('Custom'), disabled: isReadOnly || eligible.length === 0 },
    ...(props.allowDisabled ? [{ id: 'disabled', label: t('Off'), disabled: isReadOnly } as const] : []),
  ] as const
  const title = props.defaultsHint ? (
    <Tooltip content={props.defaultsHint} delay={300}>
      <span
        tabIndex={0}
        role="button"
        className="cursor-help rounded-sm outline-focus focus-visible:outline-2"
      >
        {heading}
      </span>
    </Tooltip>
  ) : (
    heading
  )
  return (
    <section aria-label={heading} className="space-y-2 border-t border-border pt-4">
      <SettingsRow anchorId={props.anchorId} title={title} description={props.description}>
        <div className="flex flex-wrap items-center justify-end gap-2">
          {mode !== 'disabled' && props.extraControls}
          <SegmentedTabs<Mode>
            ariaLabel={t('Agent for this task: {heading}', { heading })}
            tabs={modes}
            active={mode}
            onChange={changeMode}
          />
        </div>
      </SettingsRow>
      {chosen && (
        <ModelRolePicker
          agent={chosen}
          eligible={eligible}
          values={values}
          isDisabled={isReadOnly || mode === 'auto'}
          presentationMode={presentationMode}
          resolve={resolve}
          onConfigChange={onConfigChange}
        />
      )}
      {isSignedOut && (
        <p className="text-xs text-warning">
          {t('{name} is signed out. Sign in on its page in the settings.', { name: chosen.label })}
        </p>
      )}
      {!chosen && mode !== 'disabled' && (
        <p className={`text-xs ${mode === 'custom' ? 'text-warning' : 'text-muted'}`}>
          {mode === 'auto'
            ? unused
              ? t("Auto doesn't send anything to {name} by itself. To allow that, select Custom.", {
                  name: unused.label,
                })
              : t('No agent on this machine can do this yet.')
            : present
              ? t("The chosen agent isn't responding right now.")
              : t("The chosen agent isn't installed on this machine.")}
        </p>
      )}
    </section>
  )
}
