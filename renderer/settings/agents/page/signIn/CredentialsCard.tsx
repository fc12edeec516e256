/*
 * Shows a form for an agent's credential variables, and saves or clears them through the host.
 * What is typed lives in one record, where a missing name means an untouched field and an empty
 * string one that was opened but not filled. The mask, the check before saving and the question
 * before leaving all follow from that record. Saving and clearing share one function, which runs
 * under the sign-in subject and empties the record after a success.
 */
import { Input } from '@heroui/react/input'
import { useState } from 'react'
import type { AgentStatus } from '../../../../contracts/records/agents/agentStatus.ts'
import { SECRET_MASK } from '../../../../contracts/settings/agentSecrets.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { useConfirmBeforeLeaving } from '../../../../frame/controls/leavePage.ts'
import { t } from '../../../../frame/text/t.ts'
import { saveCredentials } from '../../actions/signInActions.ts'
import { signInSubject } from '../../actions/usePendingActions.ts'
import type { AgentPage } from '../agentPage.ts'
import type { CredentialsMethod } from './signInRules.ts'

type Props = { page: AgentPage; status: AgentStatus; agentId: string; method: CredentialsMethod }

/** Edits an agent's credentials. The host never returns stored values, so a mask is shown for them. */
export function CredentialsCard({ page: { host, actions, signIn }, status, agentId, method }: Props) {
  const [entries, setEntries] = useState<Readonly<Record<string, string>>>({})
  // If the host doesn't say whether a variable is set, it counts as stored when the sign-in plan
  // misses nothing. An explicit false stays false.
  const hasValue = ({ isSet }: { isSet?: boolean | undefined }) => isSet ?? signIn.missing.length === 0
  // One stored variable is enough to offer the button that clears them.
  const isSaved = method.vars.some(hasValue)
  const subject = signInSubject(status.kind)
  const isDisabled = !host.isOnline || actions.noteOf(subject) !== undefined
  // Only filled fields remain, trimmed: { A: ' x ', B: ' ' } gives [['A', 'x']]. Untouched stored
  // variables are therefore not sent when saving.
  const typed = method.vars.flatMap(({ name }) => {
    const value = entries[name]?.trim()
    return value ? [[name, value] as const] : []
  })
  useConfirmBeforeLeaving(typed.length > 0)
  // Each variable that isn't optional has to be typed, even if a value is already stored. With a
  // required A and an optional B, typing only B doesn't enable saving.
  const canSave =
    typed.length > 0 && method.vars.every(({ name, optional }) => optional || entries[name]?.trim())

  // Saving passes the typed values, clearing an empty string for every variable. The record is
  // emptied only after the host has accepted them, so a failed attempt keeps what was typed.
  function send(values: readonly (readonly [string, string])[]) {
    actions.run(subject, t('Checking the sign-in…'), async () => {
      await saveCredentials(host, status, agentId, Object.fromEntries(values))
      setEntries({})
    })
  }
  return (
    <form
      aria-label={method.name}
      className="space-y-2"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault()
        if (canSave) send(typed)
      }}
      // Mask the stored credentials again when the user leaves the card without having typed anything.
      // Closing a phone's keyboard counts as leaving it, switching to another window doesn't.
      onBlur={({ currentTarget, relatedTarget }) => {
        // Moving from a field to a button of the card isn't leaving it. If no element receives the
        // focus, relatedTarget is null, which contains() answers with false, so that does count as
        // leaving.
        const isLeft = document.hasFocus() && !currentTarget.contains(relatedTarget)
        if (isLeft && typed.length === 0) setEntries({})
      }}
    >
      <div>
        <p className="text-sm font-medium">{method.name}</p>
        <p className="text-xs text-muted">
          {t('Stored on {machine}, and passed only to this agent.', { machine: host.machine.label })}
        </p>
      </div>
      <div className="flex flex-wrap items-center gap-2">
        {method.vars.map(({ name, label, secret, isSet }) => {
          // Any entry ends the masking, even an empty one. Focusing a field adds an empty entry so
          // that typing starts from nothing, but text that is already there wins because it is
          // spread last.
          const isMasked = hasValue({ isSet }) && entries[name] === undefined
          return (
            <Input
              key={name}
              aria-label={label ?? name}
              placeholder={label ?? name}
              type={secret === false || isMasked ? 'text' : 'password'}
              autoComplete="off"
              autoCapitalize="off"
              spellCheck={false}
              className="min-w-0 flex-1 basis-48 font-mono"
              value={isMasked ? SECRET_MASK : (entries[name] ?? '')}
              onFocus={() => setEntries((known) => ({ [name]: '', ...known }))}
              onChange={({ target: { value } }) => {
                // After saving with Enter, the field keeps the focus and now contains the mask, so remove the
                // mask from what is typed next.
                const typed = isMasked ? value.replace(/^\*+|\*+$/g, '') : value
                // While masked, an input of '****k' is stored as 'k'. That entry ends the masking,
                // so asterisks typed later are kept.
                setEntries((known) => ({ ...known, [name]: typed }))
              }}
            />
          )
        })}
        <Button
          type="submit"
          size="sm"
          variant="secondary"
          data-acp-auth-save
          isDisabled={isDisabled || !canSave}
        >
          {t('Save')}
        </Button>
        {isSaved && (
          <Button
            size="sm"
            variant="ghost"
            isDisabled={isDisabled}
            onPress={() => send(method.vars.map(({ name }) => [name, '']))}
          >
            {t('Clear')}
          </Button>
        )}
      </div>
    </form>
  )
}
