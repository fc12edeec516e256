/*
 * Renders the controls for signing in to and out of a usage provider: icon buttons, a text button
 * and a form for an API key. They hold no state of their own, because the `login` object supplies
 * the flags, the typed key and the handlers. The icon buttons check for themselves whether they
 * apply, whereas the text button and the form always render, so their parent must decide when to
 * show them.
 */
import { LogIn, LogOut } from 'lucide-react'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import type { UsageProviderLogin } from './useUsageProviderLogin.ts'

type Props = { label: string; login: UsageProviderLogin }

/**
 * `signingIn` is also true while an API key is being submitted, so this text can change without a
 * browser sign-in.
 */
const signInText = ({ signingIn }: UsageProviderLogin) => (signingIn ? t('Signing in…') : t('Sign in'))

/** Small buttons in a row's header: to sign in for more details, and to sign out. */
export function UsageSignInActions(props: Props & { hasOptionalSignIn: boolean; buttonClassName: string }) {
  const { label, login, hasOptionalSignIn, buttonClassName } = props
  return (
    <>
      {login.canBrowserSignIn && hasOptionalSignIn && (
        <IconButton
          label={signInText(login)}
          tooltipPlacement="top"
          isDisabled={login.signingIn}
          className={buttonClassName}
          onPress={() => void login.handleSignIn()}
        >
          <LogIn />
        </IconButton>
      )}
      {login.canSignOut && (
        <IconButton
          label={t('Sign out of {label}', { label })}
          tooltip={t('Sign out')}
          tooltipPlacement="top"
          isDisabled={login.signingOut}
          className={buttonClassName}
          onPress={() => void login.handleSignOut()}
        >
          <LogOut />
        </IconButton>
      )}
    </>
  )
}

export function UsageBrowserSignInButton({ login }: { login: UsageProviderLogin }) {
  return (
    <Button
      size="sm"
      variant="secondary"
      isDisabled={login.signingIn}
      onPress={() => void login.handleSignIn()}
    >
      {signInText(login)}
    </Button>
  )
}

/**
 * The typed key lives in `login`. Its handler empties the field only after the host accepts the
 * key, so a refused one stays here for correction.
 */
export function UsageApiKeyForm({ label, login }: Props) {
  const name = t('{label} API key', { label })
  return (
    <form
      className="flex min-w-0 flex-1 gap-2"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and load a new page.
        event.preventDefault()
        void login.handleSubmitApiKey()
      }}
    >
      <input
        type="password"
        aria-label={name}
        placeholder={name}
        autoComplete="off"
        spellCheck={false}
        value={login.apiKey}
        className="h-(--control-height-sm) min-w-0 flex-1 rounded-md border border-border bg-field px-2 text-xs ring-focus outline-none focus-visible:ring-2"
        onChange={(event) => login.setApiKey(event.target.value)}
      />
      <Button
        size="sm"
        type="submit"
        variant="secondary"
        isDisabled={login.signingIn || login.apiKey.trim() === ''}
      >
        {login.signingIn ? t('Signing in…') : t('Save')}
      </Button>
    </form>
  )
}
