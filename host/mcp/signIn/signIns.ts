import { randomBytes, randomUUID } from 'node:crypto'
import type { ServerResponse } from 'node:http'
import type { OAuthClientProvider } from '@modelcontextprotocol/client'
import { parseHttpUrl, parseUrl } from '../../../renderer/contracts/helpers/parseUrl.ts'
import type { ProcedureResult } from '../../../renderer/contracts/procedures/catalogue.ts'
import type { SecretStore } from '../../secrets/secretStore.ts'
import type { Loopback } from '../loopback.ts'
import { fetchOrSay, fetchWithinOrigin } from './fetchWithinOrigin.ts'
import { createOauthProvider } from './oauthProvider.ts'
import { showSignInPage } from './signInPage.ts'
import {
  hasEnded,
  readSignIn,
  signedInUrls,
  signInKey,
  type SignInTarget,
  type StoredSignIn,
  writeSignIn,
} from './storedSignIns.ts'

export type SignInStart = ProcedureResult<'beginMcpServerOauth'>
export type SignInEnd = ProcedureResult<'waitMcpServerOauth'>

/** Logs in to MCP servers, and keeps the tokens private. */
export type SignIns = {
  /** Starts a login. `headers` are sent with the first request to the server, which may require them. */
  begin(target: SignInTarget, headers?: Readonly<Record<string, string>>): Promise<SignInStart>
  /**
   * Resolves when the login has succeeded or failed. After the login, the service redirects the browser to
   * this machine. If the browser can't reach it, the user pastes the address of that page as `callbackUrl`.
   */
  wait(flowId: string, callbackUrl?: string): Promise<SignInEnd>
  cancel(flowId: string): void
  signOut(target: SignInTarget): void
  isSignedIn(target: SignInTarget): boolean
  /** Whether the login is valid, as far as known. An expired one is kept, but returns false. */
  isSignInGood(target: SignInTarget): boolean
  signedInUrls(): string[]
  /**
   * Returns a token, or undefined without a login. It is renewed shortly before it expires, or at once if the
   * server has `refused` it.
   */
  accessToken(target: SignInTarget, refused?: string): Promise<string | undefined>
}

type Flow = {
  target: SignInTarget
  provider: OAuthClientProvider
  state: string
  /**
   * Whether the service's answer has arrived, through the browser or pasted by the user. Its authorization
   * code can be exchanged only once: services take a second attempt for theft, and end the login.
   */
  isAnswered: boolean
  ended: Promise<SignInEnd>
  end(outcome: SignInEnd): void
}

const CALLBACK_PATH = '/signed-in'
const FLOW_LIMIT_MS = 15 * 60_000
/** Tokens are renewed this long before they expire. */
const RENEW_EARLY_MS = 60_000

// Imported on demand, because the MCP library is large.
const loadLibrary = () => import('@modelcontextprotocol/client')

export function createSignIns({
  secrets,
  appVersion,
  loopback,
}: {
  secrets: SecretStore
  appVersion: string
  loopback: Loopback
}): SignIns {
  const flows = new Map<string, Flow>()
  const renewals = new Map<string, Promise<string | undefined>>()

  async function authorize(
    provider: OAuthClientProvider,
    { url }: SignInTarget,
    answer?: { authorizationCode: string; iss?: string | undefined },
    challenge?: { resourceMetadataUrl?: URL; scope?: string },
  ) {
    const { auth } = await loadLibrary()
    const iss = answer?.iss === undefined ? {} : { iss: answer.iss }
    return auth(provider, {
      serverUrl: url,
      fetchFn: fetchOrSay,
      ...challenge,
      ...(answer && { authorizationCode: answer.authorizationCode, ...iss }),
    })
  }

  async function renew(target: SignInTarget): Promise<string | undefined> {
    const known = readSignIn(secrets, target)
    if (!known?.tokens.refresh_token) return undefined
    const provider = createOauthProvider({
      appVersion,
      redirectUrl: known.redirectUrl,
      known,
      // If the user has logged out during the renewal, the new token must not restore the login.
      save: (signIn) => readSignIn(secrets, target) && writeSignIn(secrets, target, signIn),
      refused: () => readSignIn(secrets, target) && writeSignIn(secrets, target, asEnded(known)),
    })
    // Ignore errors: without a new token, the server refuses the next request, and its answer says why.
    await authorize(provider, target).catch(() => undefined)
    const renewed = readSignIn(secrets, target)?.tokens.access_token
    return renewed === known.tokens.access_token ? undefined : renewed
  }

  function renewOnce(target: SignInTarget): Promise<string | undefined> {
    // A refresh token works only once, so simultaneous callers share one renewal.
    const key = signInKey(target)
    const running = renewals.get(key) ?? renew(target).finally(() => renewals.delete(key))
    renewals.set(key, running)
    return running
  }

  async function complete(flow: Flow, answer: URLSearchParams): Promise<SignInEnd> {
    // The state proves that the answer belongs to this login. A page that guesses our address can't end it.
    if (answer.get('state') !== flow.state) return failed('This address belongs to another sign-in.')
    if (flow.isAnswered) return flow.ended
    flow.isAnswered = true
    const authorizationCode = answer.get('code')
    if (authorizationCode) {
      const iss = answer.get('iss') ?? undefined
      await authorize(flow.provider, flow.target, { authorizationCode, iss }).then(
        () => {
          // The user may have closed the page and started the login again. Report success for the earlier
          // attempts, too, because they would otherwise report a failure later.
          for (const other of flows.values())
            if (signInKey(other.target) === signInKey(flow.target)) other.end({ status: 'authorized' })
        },
        (error: unknown) => flow.end(failed(messageOf(error))),
      )
    } else {
      const code = answer.get('error')
      const refusal =
        answer.get('error_description') || (code === 'access_denied' ? 'The sign-in was refused.' : code)
      flow.end(failed(refusal?.slice(0, 200) ?? "The service didn't answer."))
    }
    return flow.ended
  }

  loopback.serve(CALLBACK_PATH, async (request, response: ServerResponse) => {
    const answer = new URL(request.url ?? '', 'http://127.0.0.1').searchParams
    const flow = [...flows.values()].find(({ state }) => state === answer.get('state'))
    showSignInPage(response, flow ? await complete(flow, answer) : failed('This sign-in has ended.'))
  })

  return {
    async begin(target, headers = {}) {
      if (readSignIn(secrets, target) && (await renewOnce(target))) return { status: 'authorized' }
      const redirectUrl = `${await loopback.address()}${CALLBACK_PATH}`
      const state = randomBytes(24).toString('base64url')
      const known = readSignIn(secrets, target)
      let authorizationUrl: string | undefined
      const provider = createOauthProvider({
        appVersion,
        redirectUrl,
        known: known?.redirectUrl === redirectUrl ? { client: known.client } : {},
        save: (signIn) => flows.has(flowId) && writeSignIn(secrets, target, signIn),
        interactive: { state, open: (url) => (authorizationUrl = url) },
      })
      const flowId = randomUUID()
      try {
        await authorize(provider, target, undefined, await readChallenge(target.url, headers))
      } catch (error) {
        return failed(messageOf(error))
      }
      // The server has chosen this address, and it will be opened in a browser, so check it.
      if (!authorizationUrl || !parseHttpUrl(authorizationUrl))
        return failed('The service has no page to sign in on.')
      const flow = openFlow({ target, provider, state })
      flows.set(flowId, flow)
      setTimeout(() => {
        flow.end(failed('The sign-in timed out after 15 minutes.'))
        flows.delete(flowId)
      }, FLOW_LIMIT_MS).unref()
      return { status: 'redirect', flowId, authorizationUrl }
    },
    async wait(flowId, callbackUrl) {
      const flow = flows.get(flowId)
      if (!flow) return failed('This sign-in has ended. Start it again.')
      // If the browser has reached this machine after all, the login is already being completed, and the
      // pasted address isn't needed.
      if (callbackUrl === undefined || flow.isAnswered) return flow.ended
      const answer = parseUrl(callbackUrl)?.searchParams
      return answer?.has('state')
        ? complete(flow, answer)
        : failed('This is not the address of the last page.')
    },
    cancel(flowId) {
      flows.get(flowId)?.end(failed('The sign-in was cancelled.'))
      flows.delete(flowId)
    },
    signOut: (target) => writeSignIn(secrets, target, undefined),
    isSignedIn: (target) => readSignIn(secrets, target) !== undefined,
    isSignInGood(target) {
      const signIn = readSignIn(secrets, target)
      return signIn !== undefined && !hasEnded(signIn)
    },
    signedInUrls: () => signedInUrls(secrets),
    async accessToken(target, refused) {
      const signIn = readSignIn(secrets, target)
      if (!signIn) return undefined
      const { tokens, expiresAt = Infinity } = signIn
      const isGood = tokens.access_token !== refused && Date.now() < expiresAt - RENEW_EARLY_MS
      if (isGood) return tokens.access_token
      return (await renewOnce(target)) ?? (refused === undefined ? tokens.access_token : undefined)
    },
  }
}

/** Marks a login as expired, but keeps it, so that the user sees which one to repeat. */
function asEnded({ tokens: { refresh_token: _used, ...tokens }, ...signIn }: StoredSignIn): StoredSignIn {
  return { ...signIn, tokens, expiresAt: 0 }
}

function openFlow(parts: Pick<Flow, 'target' | 'provider' | 'state'>): Flow {
  let end: Flow['end'] = () => undefined
  const ended = new Promise<SignInEnd>((resolve) => (end = resolve))
  return { ...parts, isAnswered: false, ended, end }
}

/** Sends a request without a login. The server's answer says where to log in, and for which scopes. */
async function readChallenge(url: string, headers: Readonly<Record<string, string>>) {
  const { extractWWWAuthenticateParams } = await loadLibrary()
  const response = await fetchWithinOrigin(new URL(url), {
    method: 'POST',
    headers: {
      ...headers,
      accept: 'application/json, text/event-stream',
      'content-type': 'application/json',
    },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'ping' }),
    signal: AbortSignal.timeout(10_000),
  })
  await response.body?.cancel()
  const { resourceMetadataUrl, scope } = extractWWWAuthenticateParams(response)
  return { ...(resourceMetadataUrl && { resourceMetadataUrl }), ...(scope && { scope }) }
}

const failed = (message: string) => ({ status: 'error' as const, message })

/** Limit the length: some services answer with text for developers, or a whole page. */
const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error)).slice(0, 200)
