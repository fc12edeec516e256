import { homedir } from 'node:os'
import { join } from 'node:path'
import * as z from 'zod'
import { text } from '../../renderer/contracts/kit.ts'
import { threadProcedures } from '../../renderer/contracts/procedures/groups/threads.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { DEFAULT_TERMINAL_SIZE } from '../../renderer/contracts/wire/names.ts'
import { TerminalSizeSchema } from '../../renderer/contracts/wire/terminalWatch.ts'
import { isInside } from '../files/projectPath.ts'
import { requireReachableFolder } from '../files/silentFolders.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { notFound } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { get, post } from '../http/route.ts'
import { requireScope, type Session } from '../http/session.ts'
import { requireRoomFor } from '../settings/requireRoomFor.ts'
import { runningProgram } from './runningProgram.ts'
import { writeShellIntegration } from './shellIntegration.ts'
import { Terminals } from './terminals.ts'
import { TerminalWatches } from './terminalWatches.ts'
import { userShell } from './userShell.ts'
import { watchAgentSetup } from './watchAgentSetup.ts'

type ShellStart = ReturnType<typeof threadProcedures.startShell.parseArgs>

/** Provides shells in pseudo-terminals, which any number of windows can watch. */
export function createTerminalsModule({ dataDir, events, settings, signals }: HostContext): HostModule {
  const integration = writeShellIntegration(join(dataDir, 'shell'))
  const watches = new TerminalWatches((id) => terminals.find(id))
  /**
   * The folders of shells started by users, as opposed to terminals of agents. `project` is the folder of the
   * project in whose panel the shell is.
   */
  const shells = new Map<string, { cwd: string; project: string | undefined }>()
  const noteSetup = watchAgentSetup(signals.agentSetupEnded)
  const terminals: Terminals = new Terminals({
    output(id, terminal) {
      watches.changed(id)
      noteSetup(id, terminal)
    },
    exit(id, terminal, exitCode) {
      noteSetup(id, terminal)
      // Send the remaining output first, because clients close the tab when its shell has ended.
      watches.flush(id)
      events.publish({ type: 'thread-exited', threadId: id, exitCode })
    },
  })

  signals.onRunInTerminal((run) => {
    const start = (cwd: string) => {
      if (!run.isWanted()) return
      const terminal = terminals.start(run.id, { ...run.command, cwd }, run)
      run.onStarted(terminal, () => watches.has(run.id))
      // Make the windows request this terminal's output again: they may still show the thread's previous
      // process, or have given up waiting for a new one.
      events.publish({ type: 'thread-reset', threadId: run.id })
      watches.started(run.id, terminal)
    }
    run.place.then(start).catch(run.onRefused)
  })

  /**
   * Finds a terminal, and throws if the client may not read terminals. The procedures that call this don't
   * check any permission themselves.
   */
  function findFor(session: Session, id: string) {
    requireScope(session, 'terminal:read')
    return terminals.find(id)
  }

  async function startShell(start: ShellStart) {
    const { shellId, projectLocation, worktreePath, startInHome, initialSize } = start
    const isRunning = () => terminals.find(shellId)?.hasExited === false
    // Every window that shows the shell sends this request, and repeats it after a reload. Only the first one
    // starts the shell.
    if (isRunning()) return
    const cwd = startInHome ? homedir() : (worktreePath ?? locationHostPath(projectLocation))
    if ((await requireReachableFolder(cwd)) === 'missing')
      throw notFound(`The folder ${cwd} doesn't exist, so no terminal can start there.`)
    // Check again: another window may have started the shell during the `await`.
    if (isRunning()) return
    const earlier = terminals.find(shellId)
    for (const id of shells.keys()) if (terminals.find(id)?.hasExited !== false) shells.delete(id)
    requireRoomFor({ settings }, 'maxActiveTerminalShells', shells.size)
    const terminal = terminals.start(shellId, {
      ...userShell(integration, settings.read(), start.windowsShellRuntime === 'powershell'),
      cwd,
      size: initialSize ?? DEFAULT_TERMINAL_SIZE,
    })
    shells.set(shellId, { cwd, project: startInHome ? undefined : locationHostPath(projectLocation) })
    // Clients retype pending commands after this event, so only send it if a new process replaces an earlier
    // one.
    if (earlier) events.publish({ type: 'thread-reset', threadId: shellId })
    watches.started(shellId, terminal)
  }

  async function listShellPrograms(folder: string) {
    const programs = [...shells].map(async ([shellId, { cwd, project }]) => {
      const terminal = project === folder || isInside(folder, cwd) ? terminals.find(shellId) : undefined
      const program = terminal && !terminal.hasExited ? await runningProgram(terminal.pid) : null
      return program === null ? [] : { shellId, program }
    })
    return (await Promise.all(programs)).flat()
  }

  return {
    capabilities: { terminalCursorSync: { versions: [1, 2] } },
    routes: [
      post(
        '/api/terminal/start',
        'terminal:operate',
        '1 MB',
        threadProcedures.startShell.payloadSchema,
        ({ body }) => startShell(body),
      ),
      post(
        '/api/threads/:id/terminal/write',
        'terminal:operate',
        '16 MB',
        z.object({ data: text }),
        ({ params, body }) => terminals.write(params.id, body.data),
      ),
      post(
        '/api/threads/:id/terminal/resize',
        'terminal:operate',
        '64 KB',
        TerminalSizeSchema,
        ({ params, body }) => {
          terminals.resize(params.id, body)
          watches.changed(params.id)
        },
      ),
      get('/api/threads/:id/terminal/program', 'terminal:operate', async ({ params }) => {
        const terminal = terminals.find(params.id)
        return { program: terminal && !terminal.hasExited ? await runningProgram(terminal.pid) : null }
      }),
      post('/api/threads/:id/terminal/close', 'terminal:operate', '64 KB', z.unknown(), ({ params }) =>
        terminals.close(params.id),
      ),
    ],
    procedures: [
      procedure('listShellPrograms', async ({ projectLocation }) => ({
        programs: await listShellPrograms(locationHostPath(projectLocation)),
      })),
      procedure(
        'readTerminalSnapshot',
        ({ threadId }, { session }) => findFor(session, threadId)?.snapshot() ?? null,
      ),
      procedure('readTerminalSize', ({ threadId }, { session }) => findFor(session, threadId)?.size ?? null),
      procedure(
        'readTerminalScrollback',
        ({ threadId }, { session }) => findFor(session, threadId)?.snapshot().data ?? '',
      ),
    ],
    socketMessages: [
      {
        type: 'terminal-watch',
        scope: 'terminal:read',
        handle: (socket, { id, cursorSync }) => watches.watch(socket, id, cursorSync),
      },
      {
        type: 'terminal-watch-baseline-ack',
        scope: 'terminal:read',
        handle: (socket, { id, cursorSync }) => watches.acknowledge(socket, id, cursorSync),
      },
      {
        type: 'terminal-unwatch',
        scope: 'terminal:read',
        handle: (socket, { id }) => watches.unwatch(socket, id),
      },
    ],
    socketClosed: (socket) => watches.socketClosed(socket),
    close() {
      watches.close()
      terminals.closeAll()
    },
  }
}
