/*
 * Loads an MCP server's app through the host, runs it in a sandbox frame and answers what it asks
 * for. Mounting reads the resource, sets up a bridge with its handlers, connects the transport and
 * only then loads the frame. Once the app has initialised, it receives the tool's input and then
 * its result. Requests to the server all pass through one helper, which ties them to the mount's
 * signal, while links and prompts also need a recent action by the user.
 */
import type {
  CallToolResult,
  JSONRPCMessage,
  ListToolsResult,
  ReadResourceResult,
} from '@modelcontextprotocol/client'
import { AppBridge, type McpUiHostContext } from '@modelcontextprotocol/ext-apps/app-bridge'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { valueAtPath } from '../../../contracts/helpers/valueAtPath.ts'
import type { ProcedurePayload } from '../../../contracts/procedures/catalogue.ts'
import type { McpAppDescriptor } from '../../../contracts/records/extensions/mcpApp.ts'
import { parseMcpAppResource } from '../../../contracts/records/extensions/mcpAppResource.ts'
import { sanitizeMcpAppCsp } from '../../../contracts/wire/sandboxPage.ts'
import { clamp } from '../../../frame/util/clamp.ts'
import {
  FRAME_READY_TIMEOUT_MS,
  isUserActingIn,
  loadMcpAppSandboxFrame,
  McpAppFrameTransport,
  openableLink,
} from './McpAppFrameTransport.ts'
import { hardenMcpAppHtml } from './hardenMcpAppHtml.ts'

const TEARDOWN_MS = 500
const MAX_MESSAGE_LENGTH = 65_536
/**
 * Limits for the height that an app reports: 90 becomes 120, and 1500 becomes 1200.
 */
const HEIGHTS = { min: 120, max: 1200 }

type Control = ProcedurePayload<'controlMcpApp'>

export type McpAppMountOptions = {
  /** The frame's `sandbox` attribute must allow nothing but scripts. */
  frame: HTMLIFrameElement
  endpoint: string
  threadId: string
  app: McpAppDescriptor
  input: Record<string, unknown>
  result: unknown
  context: McpUiHostContext
  /** Aborting it unmounts the app. */
  signal: AbortSignal
  host: {
    appVersion: string
    controlMcpApp: (control: Control) => Promise<{ result?: unknown }>
    openLink: (url: string) => Promise<unknown>
    sendMessage: (text: string) => Promise<unknown>
  }
  /**
   * Called when the app has been sent both the tool's input and its result, not when its page has
   * merely loaded.
   */
  onReady: () => void
  onHeight: (height: number) => void
  onUnavailable: () => void
}

/**
 * Runs an MCP server's app in a frame, and answers its requests. Imports the MCP library, so load this module
 * on first use.
 */
export async function mountMcpApp(options: McpAppMountOptions): Promise<AppBridge> {
  const { frame, app, signal, host, onUnavailable } = options
  const read = await askHost<unknown>(options, { type: 'readResource' })
  const contents = isRecord(read) && Array.isArray(read.contents) ? read.contents : []
  // The answer may hold several contents. Those that don't parse become undefined, and only the
  // one with the app's own address is used.
  const resource = contents.map(parseMcpAppResource).find((found) => found?.uri === app.resourceUri)
  if (!resource) throw new Error('MCP App resource is unavailable.')

  // The same cleaned policy is used three times: the bridge announces it to the app, its frame
  // domains decide how the HTML is hardened, and the sandbox page receives it in its address.
  const csp = sanitizeMcpAppCsp(valueAtPath(resource, ['_meta', 'ui', 'csp']))
  // Gets no MCP client, so the bridge can't forward requests to a server by itself. The handlers
  // set by `answerRequests` do that through the host, and must be in place before the app can send
  // anything.
  const bridge = new AppBridge(
    null,
    { name: 'Quorvane', version: host.appVersion },
    {
      openLinks: {},
      serverTools: {},
      serverResources: {},
      message: { text: {} },
      updateModelContext: { text: {}, structuredContent: {} },
      sandbox: { csp, permissions: {} },
    },
    { hostContext: options.context },
  )
  answerRequests(bridge, options)

  const timer = setTimeout(onUnavailable, FRAME_READY_TIMEOUT_MS)
  let isInitialised = false
  bridge.oninitialized = () => {
    clearTimeout(timer)
    isInitialised = true
    // The input must arrive before the result. If sending either fails, the app is reported as
    // unavailable instead of ready.
    bridge
      .sendToolInput({ arguments: options.input })
      .then(() => bridge.sendToolResult(options.result as CallToolResult))
      .then(options.onReady, onUnavailable)
  }
  async function unmount(): Promise<void> {
    clearTimeout(timer)
    // Only an initialised app can answer a request to shut down. A refusal or a timeout is
    // ignored, so that the bridge is closed in any case.
    if (isInitialised) await bridge.teardownResource({}, { timeout: TEARDOWN_MS }).catch(() => undefined)
    await bridge.close()
  }
  try {
    const html = hardenMcpAppHtml(resource.text, { showsSites: Boolean(csp.frameDomains?.length) })
    await bridge.connect(new McpAppFrameTransport<JSONRPCMessage>(frame, html))
    // The signal may have been aborted while connecting. A listener added after that would never
    // fire, so this check leads to the clean-up below instead. Nothing is awaited between here and
    // adding the listener, so no abort falls between them.
    signal.throwIfAborted()
  } catch (error) {
    ignoreFailure(unmount())
    throw error
  }
  signal.addEventListener('abort', () => ignoreFailure(unmount()))
  // Comes last, because the transport must already be listening when the sandbox page reports that
  // it is ready.
  loadMcpAppSandboxFrame(frame, options.endpoint, csp)
  return bridge
}

function answerRequests(bridge: AppBridge, options: McpAppMountOptions): void {
  const { frame, app, host } = options
  // The request's own signal is passed on, so an app that cancels a call also cancels it at the
  // host. `arguments` is left out if the app gave none.
  bridge.oncalltool = ({ name, arguments: given }, { mcpReq }) =>
    askHost<CallToolResult>(
      options,
      { type: 'callTool', name, ...(given && { arguments: given }) },
      mcpReq.signal,
    )
  bridge.setRequestHandler('tools/list', (_request, { mcpReq }) =>
    askHost<ListToolsResult>(options, { type: 'listTools' }, mcpReq.signal),
  )
  // An app can read only its own resource, not others of the same server.
  bridge.onreadresource = async ({ uri }, { mcpReq }) => {
    if (uri !== app.resourceUri) throw new Error('MCP App resource is unavailable.')
    return askHost<ReadResourceResult>(options, { type: 'readResource' }, mcpReq.signal)
  }
  // An app starts again whenever its row comes into view. So it may only open pages or send prompts to the
  // agent if the user has just pressed something in it.
  bridge.onopenlink = async ({ url }) => {
    // An address that can't be opened fails the request with an error. A valid one without a
    // recent press gives a result marked `isError`, and nothing opens.
    const link = openableLink(url)
    if (!link) throw new Error('MCP App link is unavailable.')
    if (!isUserActingIn(frame)) return { isError: true }
    await host.openLink(link)
    return {}
  }
  bridge.onmessage = async ({ content }) => {
    const parts = content.filter((part) => part.type === 'text')
    const text = parts.map((part) => part.text).join('\n')
    // One part that isn't text rejects the whole message, so a text with an image isn't sent
    // without its image. Blank text is rejected too.
    const isValid = parts.length === content.length && text.trim() && text.length <= MAX_MESSAGE_LENGTH
    if (!isValid || !isUserActingIn(frame)) return { isError: true }
    await host.sendMessage(text)
    return {}
  }
  bridge.onupdatemodelcontext = async ({ content, structuredContent }, { mcpReq }) => {
    // Throws at a part of another type, so the context is never updated in part. Missing content
    // stays undefined, which allows an update with structured content alone.
    const parts = content?.map((part) => {
      if (part.type !== 'text') throw new Error('Unsupported MCP App context.')
      return { type: part.type, text: part.text }
    })
    await askHost(options, { type: 'updateModelContext', content: parts, structuredContent }, mcpReq.signal)
    return {}
  }
  bridge.onsizechange = ({ height }) => {
    // The height is optional in this notification, so a change of width alone leaves the frame as
    // it is.
    if (height !== undefined) options.onHeight(clamp(height, HEIGHTS))
  }
  // Whatever mode the app asks for, the answer is that it stays inline.
  bridge.onrequestdisplaymode = async () => ({ mode: 'inline' })
  bridge.onrequestteardown = options.onUnavailable
  bridge.onerror = options.onUnavailable
}

/**
 * Sends one action to the host and returns its result. It is cancelled when the app is unmounted
 * or, if `own` is given, when that signal is aborted. A signal that is already aborted throws
 * before anything is sent.
 */
async function askHost<Result>(
  { host, threadId, app, signal: mounted }: McpAppMountOptions,
  action: Control['action'],
  own?: AbortSignal,
): Promise<Result> {
  const signal = own ? AbortSignal.any([mounted, own]) : mounted
  signal.throwIfAborted()
  // The cancel action repeats this request id, which is how it names the call that it ends.
  const request = { threadId, app, requestId: crypto.randomUUID() }
  const cancel = () => ignoreFailure(host.controlMcpApp({ ...request, action: { type: 'cancel' } }))
  signal.addEventListener('abort', cancel)
  try {
    const { result } = await host.controlMcpApp({ ...request, action })
    // A result that arrives after an abort is discarded, so callers don't continue for an app that
    // is gone.
    signal.throwIfAborted()
    return result as Result
  } finally {
    // Without this, unmounting the app later would send a cancel for each request that had already
    // finished.
    signal.removeEventListener('abort', cancel)
  }
}
