/*
 * Renders the sign-in part of an agent's page from the plan that the page has made. The plan
 * decides whether a credentials card, a status line, both or neither appear. The status line
 * offers signing in and out under one subject, so a running action replaces all its buttons with a
 * note.
 */
import type { AgentStatus } from '../../../../contracts/records/agents/agentStatus.ts'
import { t } from '../../../../frame/text/t.ts'
import { SettingsRow } from '../../../../frame/controls/SettingsForm.tsx'
import { PendingNote } from '../../actions/AgentActionButtonGroup.tsx'
import { signInSubject } from '../../actions/usePendingActions.ts'
import { WarningNote } from '../../machines/machineNotices.tsx'
import type { AgentPage } from '../agentPage.ts'
import { CredentialsCard } from './CredentialsCard.tsx'
import { SignInButtons, SignOutButton } from './SignInButtons.tsx'
import { plainTerminalMethod, type SignInPlan, terminalMethodOf } from './signInRules.ts'

/** Shows the ways to sign in, except for those that the rows of the agent's installations already offer. */
export function AgentSignInBlock({ page, status }: { page: AgentPage; status: AgentStatus }) {
  // The credentials card needs the registry id as well as a method, because credentials are saved
  // under that id.
  const { signIn, registryId } = page
  return (
    <>
      {signIn.credentialsMethod && registryId && (
        <CredentialsCard page={page} status={status} agentId={registryId} method={signIn.credentialsMethod} />
      )}
      {signIn.hasStatusLine && <StatusLine page={page} />}
    </>
  )
}

function StatusLine({ page }: { page: AgentPage }) {
  const { signIn, actions, kind, label: name } = page
  const { needsSignIn, agentTargets, loginStatus, signOutTargets } = signIn
  // Used only if the plan has no agent targets. It prefers the installation's own terminal method
  // and falls back to a plain one. Without a login status the list is empty, so no sign-in button
  // appears.
  const byTerminal = loginStatus
    ? [{ status: loginStatus, method: terminalMethodOf([loginStatus]) ?? plainTerminalMethod() }]
    : []
  // One subject covers signing in and out, so neither can be started from this line while the
  // other is running.
  const subject = signInSubject(kind)
  const note = actions.noteOf(subject)
  return (
    <SettingsRow
      title={needsSignIn ? <WarningNote>{t('Sign-in required')}</WarningNote> : t('Account')}
      description={needsSignIn ? describeWays(signIn) : t('Signed in to {name}.', { name })}
    >
      {note ? (
        <PendingNote text={note} />
      ) : (
        <div className="flex items-center gap-2">
          {(agentTargets.length > 0 ? agentTargets : byTerminal).map(({ status, method }, index) => (
            <SignInButtons
              key={index}
              page={page}
              status={status}
              methods={[method]}
              subject={subject}
              isNeeded={needsSignIn}
            />
          ))}
          {signOutTargets.map((status, index) => (
            <SignOutButton key={index} page={page} status={status} subject={subject} />
          ))}
        </div>
      )}
    </SettingsRow>
  )
}

/**
 * Goes from the most exact hint to the most general: the names of the methods, then the command
 * that will run, then a plain request to sign in.
 */
function describeWays({ agentTargets, credentialsMethod, loginStatus }: SignInPlan): string {
  // Only the first agent target gives its name, and missing names are dropped. "Browser" and "API
  // key" become "Browser, API key", and with no target only "API key" is left.
  const names = [agentTargets[0]?.method.name, credentialsMethod?.name].filter(Boolean)
  if (names.length > 0) return t('Sign in with: {method}', { method: names.join(', ') })
  // The display form is preferred, since this text is only read by the user. The command itself is
  // used if there is no such form.
  const command = loginStatus?.loginCommandDisplay ?? loginStatus?.loginCommand
  return command
    ? t('Signing in runs {command} in a terminal.', { command })
    : t('Sign in to start a thread.')
}
