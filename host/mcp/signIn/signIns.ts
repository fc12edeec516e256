import { randomBytes, randomUUID } from 'node:crypto'
import type { ServerResponse } from 'node:http'
import type { OAuthClientProvider } from '@modelcontextprotocol/client'
import { parseHttpUrl, parseUrl } from '../../../renderer/contracts/helpers/parseUrl.ts'
import type { ProcedureResult } from '../../../renderer/contracts/procedures/catalogue.ts'
import type { SecretStore } from '../../secrets/secretStore.ts'
import type { Loopback } from '../loopback.ts'
import { fetchOrSay, fetchWithin } from './fetchWithin.ts'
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

/** Signs in to MCP servers, and keeps the tokens to itself. */
export type SignIns = {
  /** `headers` are those that the server needs besides. */
  begin(target: SignInTarget, headers?: Readonly<Record<string, string>>): Promise<SignInStart>
  /** Resolves when the user has signed in. `callbackUrl` is where a browser ended that could not reach this machine. */
  wait(flowId: string, callbackUrl?: string): Promise<SignInEnd>
  cancel(flowId: string): void
  signOut(target: SignInTarget): void
  isSignedIn(target: SignInTarget): boolean
  /** As far as is known: not for a sign-in that has ended, which is kept all the same. */
  isSignInGood(target: SignInTarget): boolean
  signedInUrls(): string[]
  /** Renewed when it is about to end, or at once when the server has `refused` it. Nothing without a sign-in. */
  accessToken(target: SignInTarget, refused?: string): Promise<string | undefined>
}

type Flow = {
  target: SignInTarget
  provider: OAuthClientProvider
  state: string
  /** A code is good for one exchange. Services take a second one for theft, and end the sign-in. */
  isAnswered: boolean
  ended: Promise<SignInEnd>
  end(outcome: SignInEnd): void
}

const CALLBACK_PATH = '/signed-in'
const FLOW_LIMIT_MS = 15 * 60_000
/** So long before its end a token counts as used up. */
const RENEW_EARLY_MS = 60_000

// Loaded on first use: the protocol's library is large.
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
      // Signed out meanwhile: the new token must not bring the sign-in back.
      save: (signIn) => readSignIn(secrets, target) && writeSignIn(secrets, target, signIn),
      refused: () => readSignIn(secrets, target) && writeSignIn(secrets, target, asEnded(known)),
    })
    // Whatever came of it, the server says what is missing when it is asked next.
    await authorize(provider, target).catch(() => undefined)
    const renewed = readSignIn(secrets, target)?.tokens.access_token
    return renewed === known.tokens.access_token ? undefined : renewed
  }

  function renewOnce(target: SignInTarget): Promise<string | undefined> {
    // A key to the next token works once, too.
    const key = signInKey(target)
    const running = renewals.get(key) ?? renew(target).finally(() => renewals.delete(key))
    renewals.set(key, running)
    return running
  }

  async function complete(flow: Flow, answer: URLSearchParams): Promise<SignInEnd> {
    // A page that guesses our address can't end somebody's sign-in.
    if (answer.get('state') !== flow.state) return failed('This address belongs to another sign-in.')
    if (flow.isAnswered) return flow.ended
    flow.isAnswered = true
    const authorizationCode = answer.get('code')
    if (authorizationCode) {
      const iss = answer.get('iss') ?? undefined
      await authorize(flow.provider, flow.target, { authorizationCode, iss }).then(
        () => {
          // The user may have begun anew after closing the page. The first attempt would still report a failure later.
          for (const other of flows.values())
            if (signInKey(other.target) === signInKey(flow.target)) other.end({ status: 'authorized' })
        },
        (error: unknown) => flow.end(failed(messageOf(error))),
      )
    } else {
      const code = answer.get('error')
      const refusal =
        answer.get('error_description') || (code === 'access_denied' ? 'The sign-in was refused.' : code)
      flow.end(failed(refusal?.slice(0, 200) ?? 'The service sent no answer.'))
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
      // It goes into a browser, and it is the server that chose it.
      if (!authorizationUrl || !parseHttpUrl(authorizationUrl))
        return failed('The service named no page to sign in on.')
      const flow = openFlow({ target, provider, state })
      flows.set(flowId, flow)
      setTimeout(() => {
        flow.end(failed('Nobody signed in for a quarter of an hour.'))
        flows.delete(flowId)
      }, FLOW_LIMIT_MS).unref()
      return { status: 'redirect', flowId, authorizationUrl }
    },
    async wait(flowId, callbackUrl) {
      const flow = flows.get(flowId)
      if (!flow) return failed('This sign-in has ended. Begin it again.')
      // The browser may have reached this machine after all.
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

/** Kept, so that the user sees which sign-in to repeat. */
function asEnded({ tokens: { refresh_token: _used, ...tokens }, ...signIn }: StoredSignIn): StoredSignIn {
  return { ...signIn, tokens, expiresAt: 0 }
}

function openFlow(parts: Pick<Flow, 'target' | 'provider' | 'state'>): Flow {
  let end: Flow['end'] = () => undefined
  const ended = new Promise<SignInEnd>((resolve) => (end = resolve))
  return { ...parts, isAnswered: false, ended, end }
}

/** Servers tell where and for what to sign in when they are asked without. */
async function readChallenge(url: string, headers: Readonly<Record<string, string>>) {
  const { extractWWWAuthenticateParams } = await loadLibrary()
  const response = await fetchWithin(new URL(url), {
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

/** What a service writes in its place is for developers, and may be a page. */
const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error)).slice(0, 200)
