/*
 * Tests pending configuration changes through the store's actions, with one thread and a simulated
 * host. A test changes the configuration as the user would, perhaps submits it, and then lets the
 * host report a configuration. What the thread shows afterwards tells whether the pending change
 * or the report has won.
 */
import { describe, expect, it } from 'vitest'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { createTestStore, testThread } from '../app/testStore.ts'

/**
 * Most tests change only the effort, so a result of low means that the host's value is shown.
 */
const config: ThreadConfig = { model: 'm1', effort: 'low' }

async function openThread(fields: Partial<Thread> = {}) {
  const store = await createTestStore({ threads: [testThread('t1', { config, ...fields })] })
  // Plays a report of the host, from an idle agent unless `more` overrides that, and returns the
  // configuration that the thread then shows.
  const report = (reported: ThreadConfig, more = {}) => {
    store.getState().updateThreadRuntime('t1', {
      status: 'idle',
      attention: 'none',
      canResumeWithConfig: true,
      config: reported,
      ...more,
    })
    return store.getState().threads[0]?.config
  }
  const pendingKeys = () => store.getState().pendingByThreadId.t1?.config?.keys
  // `actions` is a snapshot of the state, used only for its functions. The two helpers call
  // getState again, because the data in the snapshot would be outdated.
  return { actions: store.getState(), report, pendingKeys }
}

describe('a configuration changed while the agent runs', () => {
  it('overrides older reports of the host until it has been sent', async () => {
    const { actions, report, pendingKeys } = await openThread()
    actions.updateThreadConfig('t1', { ...config, effort: 'high' })
    // Only the effort is pending, so the host's new mode comes through while its low effort is
    // overridden.
    expect(report({ ...config, mode: 'plan' })).toEqual({ ...config, effort: 'high', mode: 'plan' })

    const submission = actions.markThreadConfigSubmitted('t1', { ...config, effort: 'high' })
    // False means that the submission hasn't definitely failed. With no keys and no submissions
    // left, the whole entry goes, and the host's next effort counts.
    actions.finishThreadConfigSubmission('t1', submission, false)
    expect(pendingKeys()).toBeUndefined()
    expect(report({ ...config, effort: 'medium' })).toEqual({ ...config, effort: 'medium' })
  })

  it.each(['idle', 'working'] as const)(
    "is replaced by another window's choice, but plan mode stays off during a turn (thread: %s)",
    async (status) => {
      const { actions, report } = await openThread({ status, config: { ...config, mode: 'plan' } })
      const chosen: ThreadConfig = { ...config, mode: 'agent', approvalPolicy: 'bypass' }
      actions.updateThreadConfig('t1', chosen)
      actions.noteThreadPermissionsTaken('t1', chosen)
      const elsewhere: ThreadConfig = { ...config, mode: 'plan', approvalPolicy: 'ask' }
      // Accepted permissions stop being pending, except that turning plan mode off stays pending
      // while the agent works. The other window's approval policy therefore wins in both cases,
      // but its plan mode only in the idle one.
      const mode = status === 'idle' ? 'plan' : 'agent'
      expect(report(elsewhere)).toEqual({ ...elsewhere, mode })
    },
  )

  it('lets another window turn plan mode on again after the turn in which it was turned off', async () => {
    const planning: ThreadConfig = { ...config, mode: 'plan' }
    const { actions, report } = await openThread({ status: 'working', config: planning })
    actions.updateThreadConfig('t1', { ...config, mode: 'agent' })
    actions.noteThreadPermissionsTaken('t1', { ...config, mode: 'agent' })
    expect(report(planning, { status: 'working' })?.mode).toBe('agent')
    // An idle agent that no longer plans ends the pending change of the mode, so the plan mode in
    // the next report is shown.
    report({ ...config, mode: 'agent' })
    expect(report(planning)?.mode).toBe('plan')
  })

  it('is pending again if the host has rejected it', async () => {
    const { actions, report } = await openThread()
    actions.updateThreadConfig('t1', { ...config, effort: 'high' })
    const submission = actions.markThreadConfigSubmitted('t1', { ...config, effort: 'high' })
    // While the effort is being sent it isn't among the pending keys, so the host's old value
    // shows for now.
    expect(report(config)).toEqual(config)
    actions.finishThreadConfigSubmission('t1', submission, true)
    expect(report(config)).toEqual({ ...config, effort: 'high' })
  })

  it("doesn't replace a newer choice that the user made while it was being sent", async () => {
    const { actions, report } = await openThread()
    actions.updateThreadConfig('t1', { ...config, effort: 'high' })
    const submission = actions.markThreadConfigSubmitted('t1', { ...config, effort: 'high' })
    // Gives the effort a newer revision than the submission holds. If the revision was 1 and the
    // submission got id 2, it is now 3, so the failure below doesn't bring high back.
    actions.updateThreadConfig('t1', { ...config, effort: 'max' })
    actions.finishThreadConfigSubmission('t1', submission, true)
    expect(report(config)).toEqual({ ...config, effort: 'max' })
  })

  it('includes all options that depend on the model when the model changes', async () => {
    const { actions, pendingKeys } = await openThread()
    actions.updateThreadConfig('t1', { ...config, model: 'm2' })
    // Only the model differs, but the other keys are valid for one model only. They come in the
    // order of the schema's keys, which toEqual checks too.
    expect(pendingKeys()).toEqual([
      'model',
      'effort',
      'contextSize',
      'fast',
      'thinking',
      'workflows',
      'selectionBinding',
    ])
  })

  it('is discarded when the thread switches to another agent', async () => {
    const { actions, pendingKeys } = await openThread()
    actions.updateThreadConfig('t1', { ...config, effort: 'high' })
    const submission = actions.markThreadConfigSubmitted('t1', { ...config, effort: 'high' })
    actions.applyProviderSwitch('t1', { agentKind: 'claude', config, presentationMode: 'gui' })
    // The submission still names the old agent as its owner, so even a definite failure must not
    // make its changes pending again.
    actions.finishThreadConfigSubmission('t1', submission, true)
    expect(pendingKeys()).toBeUndefined()
  })

  it('is not kept for terminal threads', async () => {
    const { actions, pendingKeys, report } = await openThread({ presentationMode: 'terminal' })
    actions.updateThreadConfig('t1', { ...config, effort: 'high' })
    expect(pendingKeys()).toBeUndefined()
    // With nothing pending, the report replaces the user's choice at once.
    expect(report(config)).toEqual(config)
  })

  it.each([
    ['drops an effort level that the session does not offer', ['low', 'medium'], 'low'],
    ['recognizes an effort level in another spelling', ['low', 'Extra-High'], 'xhigh'],
  ])('%s', async (_name, offered, effort) => {
    const { actions, report } = await openThread()
    actions.updateThreadConfig('t1', { ...config, effort: 'xhigh' })
    // The offered levels count only if the session's current model is the one in the pending
    // configuration, here m1. Without xhigh among them, the pending effort is dropped and the
    // reported low shows. Extra-High normalizes to the same level, so xhigh stays.
    const sessionConfigOptions = [
      { type: 'select', role: 'model', currentValue: 'm1' },
      { type: 'select', role: 'effort', values: offered.map((value) => ({ value })) },
    ]
    expect(report(config, { sessionConfigOptions })?.effort).toBe(effort)
  })
})
