import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { isSameData } from '../../renderer/contracts/helpers/isSameData.ts'
import {
  locationAtPath,
  locationHostPath,
  type ProjectLocation,
} from '../../renderer/contracts/records/projects/location.ts'
import { isHomeProjectId, type Project } from '../../renderer/contracts/records/projects/project.ts'
import { isTurnActiveStatus, type Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { withPermissions } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { threadConfigsEqual } from '../../renderer/contracts/records/threads/threadConfigEquality.ts'
import type { ThreadInput } from '../../renderer/contracts/records/threads/threadInput.ts'
import { NO_LIVE_SESSION_CODE, REQUEST_CLOSED_CODE } from '../../renderer/contracts/wire/names.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import type { SessionMove } from '../agents/claudeMoves.ts'
import { sessionToResume } from '../agents/sessionToResume.ts'
import { errorItem } from '../agents/updateMapper.ts'
import type { UsageLog } from '../agents/usage/usageLog.ts'
import { isAttached } from '../agentTools/isAttached.ts'
import { AgentBrowser } from '../browser/agents/agentBrowser.ts'
import { AgentDevices } from '../devices/agentDevices.ts'
import { withLearned } from '../crossagents/learnSelections.ts'
import { isCandidate, refuseCandidateWithoutWorktree } from '../experiments/experimentStore.ts'
import { isSameFolder } from '../files/hostPath.ts'
import { isInside } from '../files/projectPath.ts'
import { FileCheckpoints } from '../git/fileCheckpoints.ts'
import { HostError } from '../http/hostError.ts'
import { showMcpApps } from '../mcp/threadServers.ts'
import { createMemories } from '../memory/memories.ts'
import type { ActivityLog } from '../profile/activityLog.ts'
import { saveSettings } from '../settings/saveSettings.ts'
import { requireRoomFor } from '../settings/requireRoomFor.ts'
import { writeIfRoom } from '../store/diskFailure.ts'
import { createAgentStarter } from './agentStarter.ts'
import { toWaitingInput, type WaitingInput } from './followUps.ts'
import { createMessageRecord } from './messageRecord.ts'
import { refuseOverlongMessage, toMessageContent } from './promptInput.ts'
import { switchOfWaiting } from './switchMarkers.ts'
import { projectPartOf } from './moveToProjectPart.ts'
import { requireThread } from './threadCommands.ts'
import type { RuntimeChange } from './threadFeed.ts'
import type { LaunchInput } from './launchInput.ts'
import type { ThreadParts, ThreadSupervisor } from './threadParts.ts'
import { ROW_ASLEEP } from './threadRow.ts'
import { turnCutByHost } from './turnCutByHost.ts'
import { ThreadSession } from './threadSession.ts'
import { isNamedAfter } from './titleOfAgent.ts'
import { transcriptOf } from './transcript.ts'
import { watchSleep } from './watchSleep.ts'

export function createThreadSupervisor(
  parts: Omit<ThreadParts, 'threads' | 'sessionFinder'> & { usage: UsageLog; activity: ActivityLog },
): ThreadSupervisor {
  const { host, histories, feed, agents, followUps } = parts
  const { catalog, settings, signals, store, appVersion } = host
  const sessions = new Map<string, ThreadSession>()
  const stopWatchingSleep = watchSleep((sleptMs) => {
    for (const session of sessions.values()) session.noteSleep(sleptMs)
  })
  /** Keyed by thread. Settles when the thread's former agent has ended and saved its session. */
  const ending = new Map<string, Promise<void>>()
  const reverting = new Set<string>()
  /**
   * Sessions that still use earlier MCP servers or sign-ins, and whose thread already shows a warning about
   * that.
   */
  const toldOfDelay = new WeakSet<ThreadSession>()
  /** Worktrees that are being deleted. One is listed twice if two requests are deleting it. */
  const leaving: string[] = []
  const memories = createMemories(store)
  const checkpoints = new FileCheckpoints(store)
  const starter = createAgentStarter(host, agents)
  const messages = createMessageRecord(parts)
  const { inOneWrite } = messages
  let isEnding = false

  function stopWaiting(threadId: string, reason?: string): void {
    // Don't mark messages as unsent while the host is ending, because its next start does that.
    if (isEnding) return
    messages.giveUp(threadId, reason)
  }

  const isLeaving = ({ worktreePath }: Thread) =>
    worktreePath !== undefined && leaving.some((worktree) => isInside(worktree, worktreePath))

  function refuseWhileAway(threadId: string): void {
    const thread = catalog.thread(threadId)
    if (thread && isLeaving(thread)) refuseLeaving()
    if (!reverting.has(threadId)) return
    const message = 'This thread is being taken back to an earlier message. Try again in a moment.'
    throw new HostError(409, 'thread_taken_back', message)
  }

  function refuseLeaving(): never {
    const message = 'The worktree of this thread is being deleted, so your message was not sent.'
    throw new HostError(409, 'worktree_leaving', message)
  }

  function deliver(session: ThreadSession, input: ThreadInput): void {
    const { threadId } = input
    const queue = followUps.queue(threadId)
    // The user has resumed the queue, but its messages wait until the agent has started. The new message must
    // wait behind them.
    const isAfterQueue = queue !== null && !queue.paused && queue.items.length > 0
    // Keep the message in the queue until its turn begins. There it stays
    // visible after a stop, a crash or a kill.
    if (session.isBusy || isAfterQueue) {
      followUps.addSent(input)
      return store.afterCommit(() => session.wake())
    }
    const thread = catalog.thread(threadId)
    const restarts = thread && needsRestart(thread, session, input.config)
    messages.add(threadId, input)
    feed.updateNow(threadId, beginsWith(input))
    // The agent gets the message only once it is stored in the database. If storing it fails, the client
    // sends it again, and the agent would otherwise do the work twice.
    store.afterCommit(() => (restarts ? begin(thread, input) : session.send(input)))
  }

  /**
   * Whether the agent has to be restarted for this message. Keys, accounts, MCP servers and some options,
   * such as the context size, only take effect at its start, and it can't follow its thread or project to
   * another folder. If the agent was removed, the restart fails and says why.
   */
  function needsRestart(thread: Thread, session: ThreadSession, config: Thread['config']): boolean {
    if (session.isEnding) return true
    const definition = agents.find(thread.agentKind, config)
    if (!definition) return !agents.isKnown(thread.agentKind)
    const project = catalog.project(thread.projectId)
    if (project && locationHostPath(placeIn(project, thread)) !== session.cwd) return true
    return (
      !isSameData(setUpOf(definition), setUpOf(session.definition)) ||
      needsRestartForServersOrAccount(thread, session, config, definition)
    )
  }

  /**
   * Whether the agent must be restarted because accounts or MCP servers have changed since its start. If a
   * restart would end other work of the agent, returns false and warns the user instead. While the key store
   * is locked, changed servers can't be detected.
   */
  function needsRestartForServersOrAccount(
    { id, projectId }: Thread,
    session: ThreadSession,
    config: Thread['config'],
    { signIns, label }: AgentDefinition,
  ): boolean {
    const isChanged =
      signIns !== session.definition.signIns ||
      (host.secrets.isReadable() &&
        starter.offerMcpServers(projectId, config).key !== session.userMcpServers.key)
    if (!isChanged) return false
    if (!hasOwnWork(id, session)) return true
    if (toldOfDelay.has(session)) return false
    const message = `${label} keeps its earlier MCP servers and sign-ins until its work in the background ends and you write again.`
    store.afterCommit(() => {
      toldOfDelay.add(session)
      feed.record(id, errorItem(id, { message, severity: 'warning' }))
    })
    return false
  }

  /** Whether the agent does work, besides answering messages, that a restart would cut off. */
  function hasOwnWork(threadId: string, session: ThreadSession): boolean {
    const goal = histories.items.latestOf(threadId, 'goal')?.item.payload
    const isPursued = goal?.status === 'active' && goal.action !== 'cleared'
    // If no message started the turn, it is the agent's own work. If the agent pursues a goal, even a turn
    // that a message started may continue with the goal.
    if (session.isAtWork && (isPursued || !session.isWorking)) return true
    return hasLeftRunning(threadId, session)
  }

  const hasLeftRunning = (threadId: string, session: ThreadSession): boolean =>
    session.hasOpenCalls || Boolean(histories.states.read(threadId).backgroundTasks)

  function startSession(thread: Thread, launch: LaunchInput): ThreadSession | undefined {
    const definition = agents.find(thread.agentKind, launch.config)
    if (!definition) {
      const message = agents.whyMissing(thread.agentKind)
      feed.record(thread.id, errorItem(thread.id, { message, reason: 'agent_not_installed' }))
      feed.update(thread.id, { status: 'error', attention: 'error', errorMessage: message })
      return undefined
    }
    let location = locationOf(thread)
    let movedTo: ProjectLocation | undefined
    const cwd = locationHostPath(location)
    // The message itself contains the earlier conversation with this strategy, so don't add a transcript.
    const bringsContext = launch.providerSwitch?.contextStrategy === 'context-file'
    /** Whether another agent has taken over the thread while this one is still ending. */
    const isReplaced = () => (sessions.get(thread.id) ?? session) !== session
    const session: ThreadSession = new ThreadSession({
      threadId: thread.id,
      definition,
      cwd,
      projectFolder: locationHostPath(catalog.project(thread.projectId)!.location),
      config: launch.config,
      // The agent gets the transcript if it has no session to resume.
      resume: sessionToResume(definition, thread, cwd),
      withheld: histories.states.read(thread.id).withheld,
      onWithheld: (texts) =>
        writeIfRoom(() =>
          histories.states.write(thread.id, { withheld: texts.length > 0 ? texts : undefined }),
        ),
      userMcpServers: starter.offerMcpServers(thread.projectId, launch.config),
      showApps: (events) => showMcpApps(host, thread.id, events, (shown) => feed.record(thread.id, shown)),
      takeAppContext: () => host.mcp.apps.takeContext(thread.id),
      appVersion,
      feed,
      showRow: (change) => isReplaced() || feed.update(thread.id, change),
      agents,
      usage: parts.usage,
      activity: parts.activity,
      settings,
      transcript: () =>
        bringsContext ? '' : transcriptOf(histories, thread.id, messages.waitingItemId(thread.id)),
      readThread: (threadId) => (threadId === thread.id ? '' : transcriptOf(histories, threadId)),
      memories: () => (settings.read().memory.enabled ? memories.entries(thread.projectId) : []),
      startAgent: starter.start,
      shownGoal: () => histories.items.latestOf(thread.id, 'goal')?.item,
      browser: isAttached('browser', launch.config.browserMcp, settings.read())
        ? new AgentBrowser(host, thread.id, () => session.cwd)
        : undefined,
      devices: starter.lendsDevices() ? new AgentDevices(host.devices, thread.id) : undefined,
      nextInput() {
        // If no message is waiting, return without writing to the database, which would fail on a full disk.
        if (!followUps.queue(thread.id) && !followUps.steering(thread.id)) return undefined
        return inOneWrite(() => {
          const next = followUps.next(thread.id)
          if (!next) return undefined
          const current = catalog.thread(thread.id) ?? thread
          const restarts = needsRestart(current, session, next.config)
          const modelSwitchItemId = switchOfWaiting(histories, thread.id, next)
          messages.add(thread.id, { ...next, modelSwitchItemId })
          // Update the thread's status in the same write as the message. If the host is killed afterwards,
          // the message then shows as interrupted, not as answered.
          feed.updateNow(thread.id, beginsWith(next))
          if (!restarts) return next
          store.afterCommit(() => begin(current, next))
          return undefined
        })
      },
      steering: () => followUps.steering(thread.id),
      onSteered: (input) => noteRead(session, thread.id, input),
      async keepFiles({ userMessageItemId: itemId }) {
        if (itemId && !isHomeProjectId(thread.projectId))
          await checkpoints.createInTime(session.cwd, thread.id, itemId)
      },
      onHandedOver: (withTranscript) => messages.markDelivered(thread.id, withTranscript),
      onTurnEnded(outcome, goesOn) {
        if (sessions.get(thread.id) === session) stopWaiting(thread.id)
        signals.filesChanged(location)
        if (movedTo) signals.filesChanged(movedTo)
        location = movedTo ?? location
        movedTo = undefined
        signals.turnEnded({ threadId: thread.id, location, outcome, goesOn })
      },
      onFailed: () => isReplaced() || followUps.pauseIncludingSteering(thread.id),
      onDelegated(selection, wish) {
        const current = settings.read()
        const learned = withLearned(current.crossagentSelectionUsage, selection, wish)
        if (learned !== current.crossagentSelectionUsage)
          saveSettings(host, { ...current, crossagentSelectionUsage: [...learned] })
      },
      onTitle: (title) => adoptTitle(thread.id, title),
      onMoved(move) {
        const followed = followAgent(thread, move)
        if (followed) signals.turnMoved({ threadId: thread.id, location: followed })
        movedTo = followed ?? movedTo
        session.cwd = locationHostPath(movedTo ?? location)
      },
      onGone() {
        if (sessions.get(thread.id) !== session) return
        sessions.delete(thread.id)
        // Keep the statuses `finished` and `error`, because the user may not have seen them yet.
        if (!isEnding && catalog.thread(thread.id)?.status === 'idle') feed.update(thread.id, ROW_ASLEEP)
      },
    })
    sessions.set(thread.id, session)
    return session
  }

  function locationOf(thread: Thread): ProjectLocation {
    const { projectId, worktreePath, worktreeBranch } = thread
    refuseCandidateWithoutWorktree(store, thread)
    if (isLeaving(thread)) refuseLeaving()
    // The worktree is still being created, or its creation has failed. Don't fall back to the project's
    // folder: the user doesn't want the agent there.
    if (worktreeBranch && !worktreePath) {
      throw new HostError(
        409,
        'thread_without_worktree',
        'The worktree of this thread is not there. Move the thread to a new worktree, or start another one.',
      )
    }
    const project = catalog.project(projectId)
    if (!project)
      throw new HostError(404, 'project_not_found', 'The project of this thread no longer exists.')
    return placeIn(project, thread)
  }

  /** Applies the agent's title, unless the user or a client has chosen one. */
  function adoptTitle(threadId: string, title: string): void {
    const thread = catalog.thread(threadId)
    if (!thread || thread.isTitleChosen || thread.title === title) return
    // In an experiment, several agents get the same prompt, and would all choose the same title. So their
    // threads keep the titles that they have.
    if (isCandidate(store, thread)) return
    const [, ...later] = histories.items.allOf(threadId, 'user_message')
    if (later.some(({ item }) => isNamedAfter(item, title))) return
    const named = { ...thread, title }
    catalog.saveThread(named)
    host.events.publish({ type: 'remote-threads-changed', rows: [named] })
  }

  /**
   * Moves the thread to the folder that its agent has switched to. The changes are there, and the session can
   * only be resumed from there. Returns the thread's new location.
   */
  function followAgent(started: Thread, { folder, branch }: SessionMove): ProjectLocation | undefined {
    const thread = catalog.thread(started.id) ?? started
    const project = catalog.project(thread.projectId)
    // In an experiment, several agents solve the same task, and their worktrees are compared. So these
    // threads must stay in their worktrees.
    if (!project || isCandidate(store, thread)) return undefined
    const { worktreePath: _path, worktreeBranch: _branch, ...row } = thread
    const isBack = started.worktreePath !== undefined && isSameFolder(folder, started.worktreePath)
    const worktreeBranch = branch ?? (isBack ? started.worktreeBranch : undefined)
    const isWorktree = !isSameFolder(folder, locationHostPath(project.location))
    const moved = {
      ...row,
      ...(isWorktree && {
        worktreePath: isBack ? started.worktreePath : projectPartOf(folder, project),
        ...(worktreeBranch && { worktreeBranch }),
      }),
    }
    catalog.saveThread(moved)
    host.events.publish({ type: 'remote-threads-changed', rows: [moved] })
    return placeIn(project, moved)
  }

  function live(threadId: string): ThreadSession {
    const session = sessions.get(threadId)
    if (session) return session
    throw new HostError(409, NO_LIVE_SESSION_CODE, "The agent isn't running. Send a message to start it.")
  }

  function begin(thread: Thread, launch: LaunchInput): void {
    const earlier = sessions.get(thread.id)
    // Warn the user if the restart ends what the agent has left running in the background, because the user
    // may not expect it, for instance after choosing a new context size. A handoff to another agent needs no
    // warning: the user ends the earlier agent on purpose.
    if (earlier && !launch.isHandoff && hasLeftRunning(thread.id, earlier)) {
      const message = `${earlier.definition.label} had to start anew, which ended what it had left running in the background.`
      feed.record(thread.id, errorItem(thread.id, { message, severity: 'warning' }))
    }
    sessions.delete(thread.id)
    let session: ThreadSession | undefined
    try {
      session = startSession(thread, launch)
    } finally {
      if (!session && earlier) ignoreFailure(end(thread.id, earlier))
    }
    if (!session) return stopWaiting(thread.id)
    if (toMessageContent(launch).length > 0) session.send(launch)
    const isAlone = !earlier && !ending.has(thread.id)
    const opened = isAlone ? session.open() : openAfter(earlier, session, thread.id)
    opened.then(
      () => session.wake(),
      // Ignore the error, because the thread already shows it.
      () => {
        if (sessions.get(thread.id) !== session) return
        sessions.delete(thread.id)
        stopWaiting(thread.id)
      },
    )
  }

  /**
   * Opens the session once the thread's former agent has ended. Two agents at
   * once would disturb each other's work.
   */
  async function openAfter(
    earlier: ThreadSession | undefined,
    session: ThreadSession,
    threadId: string,
  ): Promise<void> {
    await (earlier ? end(threadId, earlier) : ending.get(threadId))?.catch(() => undefined)
    if (sessions.get(threadId) === session) await session.open()
  }

  function end(threadId: string, session: ThreadSession): Promise<void> {
    // An earlier agent of the thread must have ended, too. This session may not have been opened yet, and
    // would then close before that.
    const earlier = ending.get(threadId)?.catch(() => undefined)
    const ended = session.close().finally(() => earlier)
    ending.set(threadId, ended)
    const forget = () => ending.get(threadId) === ended && ending.delete(threadId)
    ended.then(forget, forget)
    return ended
  }

  function noteRead(session: ThreadSession, threadId: string, input: WaitingInput): void {
    inOneWrite(() => {
      followUps.forget(threadId, input.id)
      messages.add(threadId, input, { isDelivered: true })
    })
    const { userMessageItemId: itemId } = input
    const isAtHome = isHomeProjectId(catalog.thread(threadId)?.projectId ?? '')
    // Ignore errors: without this checkpoint, a revert to the message restores no files, and says so.
    if (itemId && !isAtHome) ignoreFailure(checkpoints.createDuringTurn(session.cwd, threadId, itemId))
    steerNext(session, threadId)
  }

  function steerNext(session: ThreadSession, threadId: string): void {
    const next = (followUps.queue(threadId)?.items as WaitingInput[] | undefined)?.find(
      ({ steers }) => steers,
    )
    if (next) ignoreFailure(steerQueued(session, threadId, next.id))
  }

  async function steerQueued(session: ThreadSession, threadId: string, id: string): Promise<void> {
    followUps.promote(threadId, id)
    await session.steer()
  }

  async function close(threadId: string): Promise<void> {
    const session = sessions.get(threadId)
    sessions.delete(threadId)
    const thread = catalog.thread(threadId)
    if (thread && (session || isTurnActiveStatus(thread.status))) {
      followUps.pauseIncludingSteering(threadId)
      feed.update(threadId, { status: 'inactive', attention: 'none', sessionConfigOptions: null })
      host.events.publish({ type: 'thread-exited', threadId, exitCode: 0 })
    }
    const ended = session && end(threadId, session)
    if (thread) stopWaiting(threadId)
    await ended
  }

  /** Threads whose agents run but have nothing to do, the longest idle first. */
  function idleThreads(): Thread[] {
    return [...sessions]
      .filter(([, session]) => !session.isBusy && !session.hasOpenCalls)
      .flatMap(([threadId]) => catalog.thread(threadId) ?? [])
      .filter(({ id, status }) => !isTurnActiveStatus(status) && !histories.states.read(id).backgroundTasks)
      .sort((a, b) => a.updatedAt.localeCompare(b.updatedAt))
  }

  /** Ends an idle agent. The thread's row stays as it is, so that an unread answer stays unread. */
  function unload(threadId: string): void {
    const session = sessions.get(threadId)
    sessions.delete(threadId)
    if (session) ignoreFailure(end(threadId, session))
  }

  function makeRoomForAgent(): void {
    const limit = settings.read().hostResourceAdmission.maxActiveAgentSessions
    if (limit === 0) return
    for (const { id } of idleThreads()) if (sessions.size >= limit) unload(id)
    requireRoomFor(host, 'maxActiveAgentSessions', sessions.size)
  }

  return {
    unload,
    launch(thread, asked) {
      refuseOverlongMessage(asked)
      // Ignore launches without a message while the thread is being reverted or its worktree is being
      // deleted. Windows send them when they open a thread, to start its agent early, but the next message
      // will start it, too.
      const isAway = reverting.has(thread.id) || isLeaving(thread)
      if (isAway && toMessageContent(asked).length === 0) return
      refuseWhileAway(thread.id)
      const launch = messages.toLaunch(thread.id, asked, sessions.has(thread.id))
      const running = launch.isHandoff ? undefined : sessions.get(thread.id)
      const hasInput = toMessageContent(launch).length > 0
      if (running) {
        if (hasInput) inOneWrite(() => deliver(running, { ...launch, threadId: thread.id }))
        return
      }
      // Throw now if the thread has no folder. The agent only starts after the client's command was recorded
      // as done, and the command can't fail any more then.
      locationOf(thread)
      if (!sessions.has(thread.id)) makeRoomForAgent()
      inOneWrite(() => {
        messages.add(thread.id, launch)
        feed.updateNow(thread.id, {
          config: launch.config,
          // `interruptedTurn` stays as it is if there is no message, so that the user is still offered to
          // continue that turn.
          ...(hasInput ? beginsWith(launch) : { status: 'launching', attention: 'none' }),
        })
        store.afterCommit(() => begin(thread, launch))
      })
    },
    hold(thread, input) {
      refuseOverlongMessage(input)
      refuseWhileAway(thread.id)
      messages.add(thread.id, messages.toLaunch(thread.id, input, sessions.has(thread.id)))
      feed.updateNow(thread.id, { ...beginsWith(input), status: 'launching' })
    },
    giveUp(threadId, reason) {
      feed.record(threadId, errorItem(threadId, { message: reason }))
      feed.update(threadId, { status: 'error', attention: 'error', errorMessage: reason })
      stopWaiting(threadId, reason)
      followUps.pauseIncludingSteering(threadId)
    },
    send(input) {
      refuseOverlongMessage(input)
      if (messages.isKnown(input.threadId, input)) return
      refuseWhileAway(input.threadId)
      inOneWrite(() => deliver(live(input.threadId), input))
    },
    async steer(input) {
      refuseOverlongMessage(input)
      if (messages.isKnown(input.threadId, input)) return
      refuseWhileAway(input.threadId)
      // The agent has ended before it read the queued messages, so add the new message behind them.
      if (!sessions.has(input.threadId) && followUps.queue(input.threadId)) return followUps.add(input)
      const session = live(input.threadId)
      if (session.isEnding) return inOneWrite(() => deliver(session, input))
      if (followUps.steering(input.threadId)) {
        // The agent hasn't taken an earlier message for the running turn yet, since many agents take none
        // during a turn. Queue the new message behind that one.
        followUps.addSent(input, { steers: true })
        return session.wake()
      }
      followUps.steer(input.threadId, toWaitingInput(input))
      return session.steer()
    },
    withdrawSteer(threadId, meant) {
      const id = followUps.steering(threadId)?.id
      const isOther = meant !== undefined && id !== undefined && id !== meant
      // The agent may already have read the message that the user wants to withdraw (`meant`). The pending
      // message is then another one, perhaps by another user, and must stay.
      if (isOther || (id && sessions.get(threadId)?.hasTaken(id))) {
        const message = 'The agent has this message already. Stop the agent to take it back.'
        throw new HostError(409, 'steer_handed_over', message)
      }
      followUps.steer(threadId, null)
      const session = sessions.get(threadId)
      if (session) steerNext(session, threadId)
    },
    steerQueued: (threadId, id) => steerQueued(live(threadId), threadId, id),
    setPermissions(threadId, permissions) {
      const { config } = requireThread(host, threadId)
      feed.updateNow(threadId, { config: withPermissions(config, permissions) })
      followUps.reconfigure(threadId, (config) => withPermissions(config, permissions))
      store.afterCommit(() => sessions.get(threadId)?.setPermissions(permissions))
    },
    restoreConfig(threadId, usual) {
      const thread = catalog.thread(threadId)
      if (!thread) return
      const { config: borrowed } = thread
      feed.update(threadId, { config: withPermissions(usual, borrowed) })
      followUps.reconfigure(threadId, (config) =>
        threadConfigsEqual(config, withPermissions(borrowed, config))
          ? withPermissions(usual, config)
          : config,
      )
      sessions.get(threadId)?.restoreConfig(usual)
    },
    isLive: (threadId) => sessions.has(threadId),
    liveThreadIds: () => [...sessions.keys()],
    wake: (threadId) => sessions.get(threadId)?.wake(),
    async interrupt(threadId) {
      // A user who stops the agent doesn't want the next message to be sent at once.
      followUps.pauseIncludingSteering(threadId)
      const session = sessions.get(threadId)
      await (session?.isReady ? session.interrupt() : close(threadId))
    },
    cancelRun: async (threadId, runId) => sessions.get(threadId)?.cancelRun(runId),
    changeGoal: (change) => live(change.threadId).changeGoal(change),
    close,
    async whileReverting(threadId, work) {
      refuseWhileAway(threadId)
      reverting.add(threadId)
      try {
        return await work()
      } finally {
        reverting.delete(threadId)
      }
    },
    async whileDeletingWorktrees(worktreePaths, work) {
      leaving.push(...worktreePaths)
      try {
        return await work()
      } finally {
        for (const path of worktreePaths) leaving.splice(leaving.indexOf(path), 1)
      }
    },
    answer(threadId, requestId, response) {
      if (sessions.get(threadId)?.answer(requestId, response)) return
      throw new HostError(404, REQUEST_CLOSED_CODE, 'The agent no longer waits for this answer.')
    },
    runTaskAction(threadId, actionId, payload) {
      const result = live(threadId).act(actionId, payload)
      if (result) return result
      throw new HostError(409, NO_LIVE_SESSION_CODE, 'The agent is still starting.')
    },
    liveFieldsOf: (threadId) => sessions.get(threadId)?.offers ?? {},
    launchConfigOf: (threadId) => sessions.get(threadId)?.launchConfig,
    requestItems: (threadId) => sessions.get(threadId)?.requestItems ?? [],
    locationOf: (threadId) => locationOf(requireThread(host, threadId)),
    closeIdle(since, onlyThreadId) {
      for (const { id, updatedAt } of idleThreads())
        if ((onlyThreadId ?? id) === id && Date.parse(updatedAt) <= since) unload(id)
    },
    prewarm: starter.prewarm,
    async closeAll() {
      isEnding = true
      stopWatchingSleep()
      const stopped = [...sessions].map(async ([threadId, session]) => {
        const thread = catalog.thread(threadId)
        const wasWorking = session.isAtWork
        await session.close('interrupted')
        if (wasWorking && thread) feed.update(threadId, { interruptedTurn: turnCutByHost(thread) })
      })
      await Promise.all([...stopped, starter.close()])
      feed.flush()
    },
  }
}

/** Changes a thread's row for a turn that begins with this message. */
const beginsWith = ({
  userMessageItemId: turnId,
}: Pick<ThreadInput, 'userMessageItemId'>): RuntimeChange => ({
  status: 'working',
  attention: 'working',
  interruptedTurn: null,
  turnId,
})

/**
 * The parts of a definition that need a restart when they change. The path of the program is left out, so
 * that an agent keeps running when a newer version is installed.
 */
const setUpOf = ({ args, env = {}, secretEnv = {}, home, sessionMeta }: AgentDefinition) => ({
  args,
  env,
  secretEnv,
  home,
  sessionMeta,
})

const placeIn = ({ location }: Project, { worktreePath }: Thread): ProjectLocation =>
  worktreePath ? locationAtPath(location, worktreePath) : location
