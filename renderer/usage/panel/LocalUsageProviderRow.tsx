/*
 * Connects one provider row to the local snapshot, refresh and sign-in hooks, all looked up by the
 * same provider id. The row itself is drawn by UsageProviderRow, which receives the sign-in
 * controls as ready-made slots.
 */
import { useProviderUsageRefresh } from '../reads/localUsage.ts'
import {
  UsageApiKeyForm,
  UsageBrowserSignInButton,
  UsageSignInActions,
} from '../signIn/UsageSignInControls.tsx'
import { useUsageProviderLogin } from '../signIn/useUsageProviderLogin.ts'
import { useProviderUsageSnapshot } from '../snapshots/useProviderUsageStore.ts'
import { usesBrowserSessionForDetails } from '../usageProviders.ts'
import { UsageProviderRow, type UsageRowPlace } from './UsageProviderRow.tsx'
import { rowButtonClass } from './UsageRowParts.tsx'

/** A provider whose usage this window's own host reads. The user can sign in to it here. */
export function LocalUsageProviderRow(props: UsageRowPlace) {
  const { id, label, compact = false } = props
  const { refreshing, refresh } = useProviderUsageRefresh(id)
  // One login object is shared by the action buttons, the API key form and the browser button, so
  // they all act on the same sign-in state.
  const login = useUsageProviderLogin(id)
  // When true, the large browser button in the body is left out, and UsageSignInActions is told
  // that signing in is optional.
  const hasOptionalSignIn = usesBrowserSessionForDetails(id)
  // The row's own props are spread first, so the values set here win over them.
  return (
    <UsageProviderRow
      {...props}
      snapshot={useProviderUsageSnapshot(id)}
      refreshing={refreshing}
      onRefresh={() => void refresh()}
      credentialActions={
        <UsageSignInActions
          label={label}
          login={login}
          hasOptionalSignIn={hasOptionalSignIn}
          buttonClassName={rowButtonClass(compact)}
        />
      }
      credentialEmptyBody={
        login.canApiKeySignIn && (
          <div className="mt-2 flex">
            <UsageApiKeyForm label={label} login={login} />
          </div>
        )
      }
      credentialBody={
        login.canBrowserSignIn &&
        !hasOptionalSignIn && (
          <div className="mt-2">
            <UsageBrowserSignInButton login={login} />
          </div>
        )
      }
    />
  )
}
