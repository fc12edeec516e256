/*
 * Runs an HTTP server on a Unix socket that answers like the forge's GraphQL and REST APIs. A
 * request is recorded, checked for a login, offered to the failure hook that `failWhen` sets, and
 * then answered from the served repositories. GraphQL queries run against the published schema
 * with the resolvers from `root`, while most other paths are looked up in `restRoutes`. All of
 * them share the lists of people and repositories, so `serve` can add a repository while the
 * server runs. `signIn` and `signOut` change only the settings that `gh` reads.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { schema as published } from '@octokit/graphql-schema'
import {
  buildClientSchema,
  graphql,
  GraphQLError,
  type GraphQLSchema,
  type IntrospectionQuery,
} from 'graphql'
import { findProgram } from '../../../bin/programs.mjs'
import { mutations } from './mutations.ts'
import { nodeObject, personObject, repositoryObject } from './objects.ts'
import type { ForgePerson } from './records.ts'
import { createRepository, type ForgeRepository } from './repository.ts'
import { restRoutes } from './restRoutes.ts'

export type Forge = Awaited<ReturnType<typeof startForge>>

/**
 * `path` is the raw request target, including a query string.
 */
export type ForgeRequest = { method: string; path: string; body: string }
export type ForgeFailure = { status: number; message: string; headers?: Record<string, string> } | 'cut'

/**
 * Determined once, on import. `signIn` writes a script that starts this program, so a test that
 * runs it needs this to be true.
 */
export const hasGh = Boolean(findProgram('gh'))

/**
 * Built for the first GraphQL request and then reused by later forges, too.
 */
let schema: GraphQLSchema | undefined

/**
 * Starts a simulated code forge on this machine. `signIn` adds the real `gh` to the folder `bin`, logged in
 * as `viewer`. Queries are checked against the forge's published schema.
 */
export async function startForge({
  folder,
  bin,
  viewer = 'robin',
}: {
  /**
   * Must exist already, since the socket is created in it first. Keep the path short: systems
   * limit a socket's path to roughly 100 bytes.
   */
  folder: string
  bin: string
  viewer?: string
}) {
  const people: ForgePerson[] = [{ login: viewer, name: 'Robin Baker' }]
  const repositories: ForgeRepository[] = []
  const requests: ForgeRequest[] = []
  let interfere: (request: ForgeRequest) => ForgeFailure | undefined = () => undefined

  /** Finds a repository by its former name, too. */
  const find = (wanted: string) =>
    repositories.find((one) => [one.nameWithOwner, one.formerName].includes(wanted))

  // Created anew for each query, so changes to `people` show up. GraphQL calls the functions among
  // these fields with the arguments of the query.
  const root = () => ({
    viewer: personObject(viewer, people),
    repository({ owner, name }: { owner: string; name: string }) {
      const found = find(`${owner}/${name}`)
      if (found) return repositoryObject(found, people)
      throw new GraphQLError(`Could not resolve to a Repository with the name '${owner}/${name}'.`, {
        extensions: { type: 'NOT_FOUND' },
      })
    },
    node: ({ id }: { id: string }) => nodeObject(repositories, people, id),
    ...mutations(repositories, people),
  })

  async function answer(request: ForgeRequest, accept: string) {
    // Tests and the host can push straight to the bare folders, so the records have to catch up
    // before anything is read from them.
    for (const repository of repositories) repository.followPushes()
    const { pathname, searchParams: query } = new URL(request.path, 'http://forge')
    // Both `/repos/team/shop` and `/api/v3/repos/team/shop` become `repos/team/shop`.
    const path = pathname.replace(/^\/(api\/v3\/)?/, '')
    if (path === '' || path === 'user') return { body: personObject(viewer, people) }
    const body = request.body ? (JSON.parse(request.body) as Record<string, unknown>) : {}
    if (path === 'graphql' || path === 'api/graphql') {
      // `assumeValid` skips the check of the schema itself. Queries are still validated against
      // it.
      schema ??= buildClientSchema(published.json as unknown as IntrospectionQuery, { assumeValid: true })
      const { query: source, variables: variableValues } = body as { query: string; variables?: object }
      const result = await graphql({
        schema,
        source,
        variableValues: { ...variableValues },
        rootValue: root(),
      })
      // Copies the type, such as `NOT_FOUND`, from the extensions to the top level of the error,
      // where GitHub's API has it. Without errors, the key is left out of the answer.
      const errors = result.errors?.map((error) => ({ ...error.toJSON(), type: error.extensions.type }))
      return { body: { ...result, ...(errors && { errors }) } }
    }
    if (path === 'user/repos') {
      const listed = repositories.map(({ nameWithOwner }) => ({
        full_name: nameWithOwner,
        description: null,
        private: true,
        pushed_at: null,
      }))
      return { body: listed }
    }
    // `repos/team/shop/pulls/7` gives `team`, `shop` and `pulls/7`. Any other path finds no
    // repository and ends as a 404.
    const [, owner, name, rest = ''] = /^repos\/([^/]+)\/([^/]+)\/?(.*)$/.exec(path) ?? []
    const repository = find(`${owner}/${name}`)
    // Under a former name, a request with a body is redirected without being carried out, while
    // one without a body is answered directly.
    if (repository?.formerName === `${owner}/${name}` && request.body)
      return { status: 307, body: { message: 'Temporary Redirect' } }
    const route = restRoutes.find((one) => one.method === request.method && one.path.test(rest))
    if (!repository || !route) return { status: 404, body: { message: 'Not Found' } }
    // Decoded only after matching, so that the branch `feature%2Fa` passes as one segment and then
    // becomes `feature/a`.
    const parts = route.path.exec(rest)!.slice(1).map(decodeURIComponent)
    return route.answer(repository, { parts, query, body, accept })
  }

  const server = createServer((incoming: IncomingMessage, response) => {
    void (async () => {
      const request = { method: incoming.method!, path: incoming.url!, body: await text(incoming) }
      // Recorded before anything can fail, so tests also see the refused requests.
      requests.push(request)
      const isSignedIn = incoming.headers.authorization !== undefined
      const failure = isSignedIn ? interfere(request) : { status: 401, message: 'Requires authentication' }
      // Carry out the request, but lose the answer.
      if (failure === 'cut') return answer(request, '').finally(() => incoming.socket.destroy())
      // A failure replaces the answer entirely, so the request changes nothing in the forge.
      const { status = 200, body } = failure
        ? { status: failure.status, body: { message: failure.message } }
        : await answer(request, incoming.headers.accept ?? '')
      const isText = typeof body === 'string'
      response.writeHead(body === undefined ? 204 : status, {
        'content-type': isText ? 'text/plain; charset=utf-8' : 'application/json; charset=utf-8',
        'x-oauth-scopes': 'repo, read:org, workflow',
        ...(typeof failure === 'object' && failure.headers),
      })
      response.end(body === undefined || isText ? body : JSON.stringify(body))
    })().catch((error: unknown) => response.writeHead(500).end(JSON.stringify({ message: String(error) })))
  })
  const socket = join(folder, 'forge.sock')
  // `unref` keeps the server from holding the process open if nobody closes it.
  await new Promise<void>((resolve) => server.unref().listen(socket, resolve))

  const settings = join(folder, 'gh-settings')
  mkdirSync(settings, { recursive: true })
  mkdirSync(bin, { recursive: true })
  // Makes `gh` send its API requests to the socket, although it believes that it talks to
  // github.com.
  writeFileSync(join(settings, 'config.yml'), `http_unix_socket: ${socket}\ngit_protocol: https\n`)

  return {
    viewer,
    people,
    requests,

    signIn(): void {
      // The token can be any text, because the server only checks that there is an authorization
      // header.
      const account = `github.com:\n    user: ${viewer}\n    oauth_token: made-up\n    git_protocol: https\n`
      writeFileSync(join(settings, 'hosts.yml'), account, { mode: 0o600 })
      // The separate settings folder keeps the login of the machine's user out of the tests.
      const script = `#!/bin/sh\nGH_CONFIG_DIR='${settings}' exec '${findProgram('gh')}' "$@"\n`
      writeFileSync(join(bin, 'gh'), script, { mode: 0o755 })
    },
    // The script in `bin` stays, so `gh` still starts, and `signIn` can log in again.
    signOut: () => writeFileSync(join(settings, 'hosts.yml'), ''),

    /** Serves a bare repository as `team/<name>`, or as a fork of that if there is a `forkOwner`. */
    serve(name: string, bareFolder: string, forkOwner?: string): ForgeRepository {
      const owner = forkOwner ?? 'team'
      const parent = forkOwner && `team/${name}`
      const repository = createRepository({ owner, name, folder: bareFolder, viewer, parent })
      repositories.push(repository)
      return repository
    },

    /**
     * Makes requests to the forge fail as `decide` says, until this function is called again. `cut` carries
     * out a request, but loses the answer.
     */
    failWhen(decide: typeof interfere = () => undefined): void {
      interfere = decide
    },
    // Closing waits for open connections, so idle ones that clients keep alive have to be ended as
    // well.
    close: () => new Promise((resolve) => server.close(resolve).closeAllConnections()),
  }
}
