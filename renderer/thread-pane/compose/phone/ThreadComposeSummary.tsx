/*
 * Draws the collapsed line from the agent's status, the thread's config and the composer's
 * controls. If the config yields a crew, the crew's name and number of roles take the place of the
 * model and its effort. The fast, mode and permission items come from the controls alone, and
 * `valueOf` turns a control into the text to show.
 */
import { Lock, Users, Zap } from 'lucide-react'
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import { effortLabel, resolveModelLabel } from '../../../agents/modelLabels.ts'
import {
  isFastToggleControl,
  isModeToggleControl,
  isPermissionControl,
} from '../../../composer/controls/controlFacts.ts'
import type { ComposerControl } from '../../../composer/types.ts'
import { crewBindingFromConfig } from '../../../contracts/records/agents/crewBinding.ts'
import { t } from '../../../frame/text/t.ts'
import type { DockSurroundings } from '../dockSurroundings.ts'

type Props = Pick<DockSurroundings, 'thread' | 'agentStatus'> & { controls: readonly ComposerControl[] }

/**
 * The settings of the collapsed composer in one line. Hidden from screen readers, which get the controls
 * themselves once it expands.
 */
export function ThreadComposeSummary({ thread: { agentKind, config }, agentStatus, controls }: Props) {
  // The icon and the model's name are looked up in the status, so nothing can be drawn before it
  // is there.
  if (!agentStatus) return null
  const crew = crewBindingFromConfig(config)
  // The control's value wins over the config. Only null or undefined falls through, so an empty
  // string from the control hides the effort.
  const effort = controls.find((control) => control.kind === 'effort-context')?.effortValue ?? config.effort
  const mode = controls.find(isModeToggleControl)
  // The mode counts only while it is selected. Missing values stay in the array and are skipped
  // when rendering, so the index keys are stable: 0 is the mode, 1 the permission.
  const values = [mode?.isSelected && valueOf(mode), valueOf(controls.find(isPermissionControl))]
  return (
    <div aria-hidden className="m-compose-summary">
      {crew ? (
        <Users />
      ) : (
        <AgentProviderIcon
          kind={agentKind}
          icon={agentStatus.icon}
          fallbackLabel={agentStatus.label}
          tone="active"
          className="size-3"
        />
      )}
      <span className="m-compose-summary__model">
        {crew ? crew.name || t('Crew') : (resolveModelLabel(agentStatus, config.model) ?? config.model)}
      </span>
      {crew ? (
        <span className="m-compose-summary__item">
          {t('{count, plural, one {# role} other {# roles}}', { count: crew.roles.length })}
          {crew.policy === 'crew-only' && <Lock />}
        </span>
      ) : (
        effort && <span className="m-compose-summary__effort">{effortLabel(effort)}</span>
      )}
      {controls.find(isFastToggleControl)?.isSelected && (
        <span className="m-compose-summary__item m-compose-summary__item--fast">
          <Zap />
        </span>
      )}
      {values.map(
        (value, index) =>
          value && (
            <span key={index} className="m-compose-summary__item">
              {value}
            </span>
          ),
      )}
    </div>
  )
}

function valueOf(control: ComposerControl | undefined): string | undefined {
  if (control?.kind === 'toggle') return control.displayLabel ? t(control.displayLabel) : control.label
  if (!control || !('options' in control)) return undefined
  // Options that are plain strings never match, so the value itself is shown: with options `['a',
  // 'b']` and value `'b'` the result is `'b'`. With `{ id: 'b', label: 'Bold' }` it is `'Bold'`.
  const chosen = control.options.find((option) => typeof option !== 'string' && option.id === control.value)
  return typeof chosen === 'object' ? chosen.label : control.value
}
