/*
 * Draws the buttons that sign the user in to an agent and out of it. Each press goes through
 * `actions.run`, which gets the subject, a note to show and the work to do, so the components keep
 * no progress state of their own. The sign-in button and the menu share one `start` function, and
 * the only local state is where the menu is open. Being offline disables the buttons.
 */
import { Ellipsis, LogIn, LogOut } from 'lucide-react'
import { useState } from 'react'
import type { AgentStatus, AuthMethod } from '../../../../contracts/records/agents/agentStatus.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import type { MenuPosition } from '../../../../frame/controls/menu/contextMenuEntry.ts'
import { ResponsiveContextMenu } from '../../../../frame/controls/menu/ResponsiveContextMenu.tsx'
import { t } from '../../../../frame/text/t.ts'
import { signIn, signInNote, signOut } from '../../actions/signInActions.ts'
import type { AgentPage } from '../agentPage.ts'

type Props = { page: AgentPage; status: AgentStatus; subject: string }

/** Shows the first sign-in method as a button, and the others in a menu. */
export function SignInButtons({
  page: { host, actions },
  status,
  subject,
  methods,
  isNeeded,
}: Props & { methods: readonly AuthMethod[]; isNeeded: boolean }) {
  const [position, setPosition] = useState<MenuPosition>()
  // `first` is undefined for an empty list. The button is still drawn then, but a press does
  // nothing, because `start` ignores a missing method.
  const [first, ...others] = methods
  // The run starts with the note from `signInNote`. The callback handed to `signIn` replaces that
  // note with the checking text.
  function start(method: AuthMethod | undefined) {
    if (method)
      actions.run(subject, signInNote(host, method), (setNote) =>
        signIn(host, status, method, () => setNote(t('Checking the sign-in…'))),
      )
  }
  return (
    <>
      <Button
        size="sm"
        variant={isNeeded ? 'primary' : 'secondary'}
        isDisabled={!host.isOnline}
        onPress={() => start(first)}
      >
        <LogIn aria-hidden />
        {status.authState === 'authenticated' ? t('Sign in again') : t('Sign in')}
      </Button>
      {others.length > 0 && (
        <IconButton
          size="sm"
          label={t('Other ways to sign in')}
          aria-haspopup="menu"
          isDisabled={!host.isOnline}
          onPress={({ target }) => {
            const { left, bottom } = target.getBoundingClientRect()
            // Setting a position opens the menu 4 pixels below the button, aligned with its left
            // edge. `onClose` sets it back to undefined.
            setPosition({ x: left, y: bottom + 4 })
          }}
        >
          <Ellipsis />
        </IconButton>
      )}
      <ResponsiveContextMenu
        position={position}
        label={t('Other ways to sign in')}
        items={others.map(({ id, name }) => ({ id, label: name }))}
        onAction={(chosen) => start(others.find(({ id }) => id === chosen))}
        onClose={() => setPosition(undefined)}
      />
    </>
  )
}

export function SignOutButton({ page: { host, actions }, status, subject }: Props) {
  return (
    <Button
      size="sm"
      variant="secondary"
      isDisabled={!host.isOnline}
      onPress={() => actions.run(subject, t('Signing out…'), () => signOut(host, status))}
    >
      <LogOut aria-hidden />
      {t('Sign out')}
    </Button>
  )
}
