/*
 * Shows the endpoint and model of a profile's local route and, if the endpoint is the declared
 * Ollama one, a form for the context length. Applying a length has `withContextLength` build a new
 * route, which the caller's `configWith` turns into the configuration that the host stores. The
 * form's key contains the profile, the model and the stored length, so a change to one of them
 * restarts the field from the stored value.
 */
import { useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { type AgentProfile, agentProfileKind } from '../../../contracts/records/agents/agentProfile.ts'
import type { LocalModelRoute } from '../../../contracts/records/agents/agentProfileConfig.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { useAgentHostAdapter } from '../host/agentHostContext.tsx'
import { refreshProfileKind } from '../host/refreshProfileKind.ts'
import {
  isDeclaredOllamaEndpoint,
  isLocalContextLength,
  parseLocalContextLength,
} from '../ollama/ollamaRules.ts'
import { PanelForm, ValueLines } from '../shared/panelParts.tsx'
import { usePendingAction } from '../shared/usePendingAction.ts'
import {
  type TypedLength,
  ContextLengthField,
  contextLengthHint,
  whyNoContextLength,
} from './ContextLengthField.tsx'
import { withContextLength } from './createAgentProfileFromDraft.ts'
import type { ProfileSupport } from './profileSupport.ts'

type Props = {
  instance: AgentProfile
  route: LocalModelRoute
  support: ProfileSupport
  /** Returns the profile's configuration, changed to use this local model. */
  configWith: (route: LocalModelRoute) => AgentProfile['config']
  moreLines?: readonly (readonly [string, string])[]
}

/** Shows where a profile's local model runs. For Ollama, the user can also set its context length. */
export function LocalRouteCard({ moreLines = [], ...props }: Props) {
  const { instance, route, support } = props
  // Once a context length is set, `model` names the copy that Ollama created, and `baseModel` the
  // original. The card shows the original; a route without a copy has no `baseModel`, so `model`
  // stands in.
  const { endpoint, model, baseModel = model, contextLength } = route
  return (
    <>
      <ValueLines lines={[[t('Endpoint'), endpoint], [t('Model'), baseModel], ...moreLines]} />
      {isDeclaredOllamaEndpoint(endpoint, support.addProfile?.local?.ollamaEndpoint ?? '') && (
        <LocalContextLengthInput key={[instance.id, baseModel, contextLength].join('\0')} {...props} />
      )}
    </>
  )
}

function LocalContextLengthInput({ instance, route, configWith }: Props) {
  const host = useAgentHostAdapter()
  // A stored length that isn't acceptable counts as none, so the field starts empty instead of
  // showing an error at once.
  const stored =
    route.contextLength && isLocalContextLength(route.contextLength) ? route.contextLength : undefined
  const [typed, setTyped] = useState<TypedLength>({ text: String(stored ?? ''), isBadInput: false })
  const [applying, run] = usePendingAction()
  const { kind, tokens } = parseLocalContextLength(typed.text, typed.isBadInput)
  // The obstacle depends on what is typed: only a valid length has to reach Ollama, since only
  // then a copy of the model is created.
  const obstacle = whyNoContextLength(host, route.baseModel ?? route.model, kind === 'valid')
  // Compares with the route's own length, not with `stored`, so that an unacceptable length can
  // still be removed. With 8192 stored, typing 8192 again leaves the button disabled.
  const canApply = !obstacle && kind !== 'invalid' && tokens !== route.contextLength

  async function apply() {
    // The copy has to exist before the profile refers to it. If creating it fails, `updateProfile`
    // isn't called and the profile keeps its former route.
    await host.updateProfile(instance.id, {
      config: configWith(await withContextLength(host, route, tokens)),
    })
    // The length is stored by now, so the message doesn't wait for the refresh below, whose
    // failure mustn't look like a failed save.
    toast.success(t('Context length saved.'))
    ignoreFailure(refreshProfileKind(host, agentProfileKind(instance)))
  }

  return (
    <PanelForm
      isEdited={typed.isBadInput || typed.text !== String(stored ?? '')}
      onSubmit={() => canApply && run('apply', apply)}
    >
      <ContextLengthField
        typed={typed}
        onChange={setTyped}
        isDisabled={applying !== undefined || !host.isOnline || !host.canWrite}
        hint={obstacle ?? contextLengthHint()}
      >
        <Button type="submit" variant="secondary" isDisabled={!canApply} isPending={applying !== undefined}>
          {t('Apply')}
        </Button>
      </ContextLengthField>
    </PanelForm>
  )
}
