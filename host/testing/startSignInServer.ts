import { randomUUID } from 'node:crypto'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { DemoInMemoryAuthProvider } from '@modelcontextprotocol/sdk/examples/server/demoInMemoryOAuthProvider.js'
import { InvalidGrantError, InvalidTokenError } from '@modelcontextprotocol/sdk/server/auth/errors.js'
import { requireBearerAuth } from '@modelcontextprotocol/sdk/server/auth/middleware/bearerAuth.js'
import {
  getOAuthProtectedResourceMetadataUrl,
  mcpAuthRouter,
} from '@modelcontextprotocol/sdk/server/auth/router.js'
import { createMcpExpressApp } from '@modelcontextprotocol/sdk/server/express.js'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'

type Clients = { client_id: string }
type Tokens = {
  access_token: string
  token_type: string
  expires_in?: number
  refresh_token?: string
  scope?: string
}

/** Logs in every user without asking. Each refresh token works only once, and is refused the second time. */
class SignInProvider extends DemoInMemoryAuthProvider {
  readonly refreshTokens = new Map<string, string>()
  lifetimeMs = 3_600_000

  override async exchangeAuthorizationCode(
    ...given: Parameters<DemoInMemoryAuthProvider['exchangeAuthorizationCode']>
  ) {
    return this.#issue(await super.exchangeAuthorizationCode(...given))
  }

  override async exchangeRefreshToken(client: Clients, refreshToken: string): Promise<Tokens> {
    const former = this.refreshTokens.get(refreshToken)
    if (former === undefined) throw new InvalidGrantError('This refresh token is not valid.')
    this.refreshTokens.delete(refreshToken)
    const tokens = this.#tokens()
    const access_token = randomUUID()
    tokens.set(access_token, { ...tokens.get(former), token: access_token, clientId: client.client_id })
    return this.#issue({ access_token, token_type: 'bearer' })
  }

  override async verifyAccessToken(token: string) {
    return super.verifyAccessToken(token).catch(() => {
      throw new InvalidTokenError('This token is over.')
    })
  }

  #issue(tokens: Tokens): Tokens {
    const refresh_token = randomUUID()
    this.refreshTokens.set(refresh_token, tokens.access_token)
    const data = this.#tokens().get(tokens.access_token)!
    data.expiresAt = Date.now() + this.lifetimeMs
    return { ...tokens, refresh_token, expires_in: this.lifetimeMs / 1000 }
  }

  #tokens(): Map<string, Record<string, unknown>> {
    return (this as unknown as { tokens: Map<string, Record<string, unknown>> }).tokens
  }

  /** Makes all access tokens expire. The refresh tokens stay valid. */
  expire(): void {
    for (const data of this.#tokens().values()) data.expiresAt = 1
  }
}

/** Starts an MCP server on loopback that requires a token, and the service that issues these. */
export async function startSignInServer() {
  const provider = new SignInProvider()
  const app = createMcpExpressApp()
  const server = createServer(app as RequestListener)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const url = `${address}/mcp`
  app.use(mcpAuthRouter({ provider, issuerUrl: new URL(address), resourceServerUrl: new URL(url) }))
  app.post(
    '/mcp',
    requireBearerAuth({
      verifier: provider,
      resourceMetadataUrl: getOAuthProtectedResourceMetadataUrl(new URL(url)),
    }),
    async (request: { body: unknown }, response: never) => {
      const mcp = new McpServer({ name: 'guarded', version: '1.0.0' })
      mcp.registerTool('whisper', { description: 'Tells a secret.' }, () => ({
        content: [{ type: 'text', text: 'The cake is in the oven.' }],
      }))
      const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined })
      await mcp.connect(transport)
      await transport.handleRequest(request as never, response, request.body)
    },
  )
  server.unref()
  return {
    url,
    /** Makes all access tokens expire. */
    expireTokens: () => provider.expire(),
    /** Ends all logins, so that no token can be renewed. */
    endSignIns() {
      provider.expire()
      provider.refreshTokens.clear()
    },
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
